// Without a screen, the pages are open in the person's own browser, which goes on asking at their port while the program
// starts itself again. If the port were free then, another user of the computer could take it, and would be sent the key of
// these pages. So the start script keeps the listening sockets, and hands them to each core (`scripts/start/page-socket.ts`).
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { Server as SocketServer } from "node:net";
import { PAGE_SOCKET } from "../start-state.ts";
import { listenAlso } from "./server.ts";

/** Undefined at the first start. */
export async function openKeptSocket(): Promise<Server | undefined> {
  const { [PAGE_SOCKET]: descriptors } = process.env;
  delete process.env[PAGE_SOCKET];
  if (!descriptors) return undefined;
  const [first, second] = descriptors.split(",").map(Number);
  const server = createServer().listen({ fd: first });
  try {
    await once(server, "listening");
    if (second) await listenAlso(server, { fd: second });
    return server;
  } catch (error) {
    console.warn("[host] the start script's socket can't be used:", error);
    return undefined;
  }
}

/** Gives the bare socket: the start script would answer requests if it got the server. */
export function keepSocket(server: SocketServer): void {
  const { _handle } = server as unknown as { _handle: SocketServer };
  if (process.env.VELMORA_START_STATE && process.connected) process.send?.(PAGE_SOCKET, _handle, undefined, () => {});
}
