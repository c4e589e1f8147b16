// Keeps the socket of pages that people have opened by hand, from one core to the next and also to the start script of a new
// version (`src/host/server/kept-socket.ts` says why).
import type { ChildProcess, StdioOptions } from "node:child_process";
import { PAGE_SOCKET } from "../../src/host/start-state.ts";

/** The first free number after standard input, output and error, and the channel to the parent process. */
const DESCRIPTOR = 4;

/** Held here as long as this process lives, which has only one program at a time. */
let socket: { fd: number } | undefined = process.env[PAGE_SOCKET] ? { fd: DESCRIPTOR } : undefined;

export function keepSocketOf(child: ChildProcess): void {
  child.on("message", (message, handle) => {
    if (message === PAGE_SOCKET && handle) socket = handle as unknown as { fd: number };
  });
}

/** How to start a process that can go on with the socket, and that can talk to this one. */
export function withPageSocket(env: NodeJS.ProcessEnv): { env: NodeJS.ProcessEnv; stdio: StdioOptions } {
  const { [PAGE_SOCKET]: _, ...others } = env;
  return {
    env: { ...others, ...(socket && { [PAGE_SOCKET]: String(DESCRIPTOR) }) },
    stdio: ["ignore", "inherit", "inherit", "ipc", ...(socket ? [socket.fd] : [])],
  };
}
