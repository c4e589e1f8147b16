// What the three played platforms share.
import type { IncomingHttpHeaders, ServerResponse } from "node:http";
import type { WebSocket } from "ws";

export interface Call {
  /** "METHOD /path". */
  route: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: whatever a client has sent
  body: any;
  response: ServerResponse;
}

export interface Ground {
  origin: string;
  /** What can be downloaded, by its key. A function writes the answer by itself. */
  files: Map<string, Uint8Array | ((response: ServerResponse) => void)>;
}

/** One pixel. */
export const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);

/** A download that goes on until its reader leaves. */
export function endlessFile(response: ServerResponse): void {
  const chunk = Buffer.alloc(1024 * 1024);
  const write = () => response.destroyed || response.write(chunk, () => setImmediate(write));
  write();
}

/** A platform that pushes its messages through sockets. */
export class SocketPlatform {
  readonly sockets = new Set<WebSocket>();
  /** How many were ever opened. */
  connections = 0;

  join(socket: WebSocket): void {
    this.connections++;
    this.sockets.add(socket);
    socket.on("close", () => this.sockets.delete(socket));
  }

  push(frame: string | Uint8Array): void {
    if (this.sockets.size === 0) throw new Error("No bot is connected");
    for (const socket of this.sockets) socket.send(frame);
  }

  drop(): void {
    for (const socket of this.sockets) socket.terminate();
    this.sockets.clear();
  }
}
