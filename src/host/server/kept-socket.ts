// Without a screen, the pages are open in the person's own browser, which goes on asking at their port while the program
// starts itself again. If the port were free then, another user of the computer could take it, and would be sent the key of
// these pages. So the start script keeps the listening socket, and hands it to each core (`scripts/start/page-socket.ts`).
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import { PAGE_SOCKET } from "../start-state.ts";

/** Undefined at the first start. */
export async function openKeptSocket(): Promise<Server | undefined> {
  const { [PAGE_SOCKET]: descriptor } = process.env;
  delete process.env[PAGE_SOCKET];
  if (!descriptor) return undefined;
  const server = createServer().listen({ fd: Number(descriptor) });
  try {
    await once(server, "listening");
    return server;
  } catch (error) {
    console.warn("[host] the start script's socket can't be used:", error);
    return undefined;
  }
}

/** Gives the bare socket: the start script would answer requests if it got the server. */
export function keepSocket(server: Server): void {
  const { _handle } = server as unknown as { _handle: Server };
  if (process.env.VELMORA_START_STATE && process.connected) process.send?.(PAGE_SOCKET, _handle, undefined, () => {});
}
