// Keeps the sockets of pages that people have opened by hand, from one core to the next and also to the start script of a new
// version (`src/host/server/kept-socket.ts` says why).
import type { ChildProcess, StdioOptions } from "node:child_process";
import { PAGE_SOCKET } from "../../src/host/start-state.ts";

/** The first free number after standard input, output and error, and the channel to the parent process. */
const FIRST_DESCRIPTOR = 4;

/** Held here as long as this process lives, which has only one program at a time. */
let sockets = (process.env[PAGE_SOCKET]?.split(",") ?? []).map((descriptor) => ({ fd: Number(descriptor) }));

export function keepSocketOf(child: ChildProcess): void {
  const given: typeof sockets = [];
  child.on("message", (message, handle) => {
    if (message !== PAGE_SOCKET || !handle) return;
    given.push(handle as unknown as { fd: number });
    sockets = given;
  });
}

/** How to start a process that can go on with the sockets, and that can talk to this one. */
export function withPageSocket(env: NodeJS.ProcessEnv): { env: NodeJS.ProcessEnv; stdio: StdioOptions } {
  const { [PAGE_SOCKET]: _, ...others } = env;
  const descriptors = sockets.map((_socket, index) => FIRST_DESCRIPTOR + index).join(",");
  return {
    env: { ...others, ...(descriptors && { [PAGE_SOCKET]: descriptors }) },
    stdio: ["ignore", "inherit", "inherit", "ipc", ...sockets.map(({ fd }) => fd)],
  };
}
