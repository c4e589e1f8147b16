// Checks a page's socket, which must first send the page's secret.
import type { Duplex } from "node:stream";
import type { WebSocket } from "ws";
import { SOCKET_REFUSED } from "../bridge/messages.ts";
import type { PageLink } from "../bridge/page-link.ts";

const PATIENCE_MS = 10_000;

/** The limit until the secret was sent. The library would otherwise collect a message of any length. */
const STRANGER_BYTES = 4096;

export function acceptSocket(
  socket: WebSocket,
  connection: Duplex,
  findLink: (secret: string) => PageLink | undefined,
  patienceMs = PATIENCE_MS,
): void {
  const refuse = (): void => socket.close(SOCKET_REFUSED);
  // Waits in two steps: if the core was busy during the first one, it can still read what has arrived.
  let timer = setTimeout(() => {
    timer = setTimeout(refuse, patienceMs / 2);
  }, patienceMs / 2);
  // A broken connection ends with "close", which is all that matters.
  socket.on("error", () => {});
  socket.once("close", () => clearTimeout(timer));
  // Called after the library has read the piece, so that `isKnown` is already up to date.
  let received = 0;
  let isKnown = false;
  connection.on("data", (piece: Buffer) => {
    received += piece.length;
    if (!isKnown && received > STRANGER_BYTES) socket.terminate();
  });
  socket.once("message", (data: Buffer) => {
    clearTimeout(timer);
    const link = findLink(data.toString());
    isKnown = link !== undefined;
    if (link) link.connect(socket);
    else refuse();
  });
}
