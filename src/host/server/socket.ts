// A page's socket belongs to nobody until it has shown the page's secret.
import type { WebSocket } from "ws";
import { SOCKET_REFUSED } from "../bridge/messages.ts";
import type { PageLink } from "../bridge/page-link.ts";

const PATIENCE_MS = 10_000;

export function acceptSocket(socket: WebSocket, findLink: (secret: string) => PageLink | undefined): void {
  const refuse = (): void => socket.close(SOCKET_REFUSED);
  const timer = setTimeout(refuse, PATIENCE_MS);
  // A broken connection ends with "close", which is all that matters.
  socket.on("error", () => {});
  socket.once("close", () => clearTimeout(timer));
  socket.once("message", (data: Buffer) => {
    clearTimeout(timer);
    const link = findLink(data.toString());
    if (link) link.connect(socket);
    else refuse();
  });
}
