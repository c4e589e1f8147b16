// Code that the three simulated platforms share.
import type { IncomingHttpHeaders, ServerResponse } from "node:http";
import type { WebSocket } from "ws";

export interface Call {
  /** In the format "METHOD /path". */
  route: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: a client may send any data
  body: any;
  response: ServerResponse;
}

export interface Ground {
  origin: string;
  /** The files that can be downloaded, by key. A function writes the response itself. */
  files: Map<string, Uint8Array | ((response: ServerResponse) => void)>;
}

/** A picture with a single pixel. */
export const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);

/** A download that continues until the client disconnects. */
export function endlessFile(response: ServerResponse): void {
  const chunk = Buffer.alloc(1024 * 1024);
  const write = () => response.destroyed || response.write(chunk, () => setImmediate(write));
  write();
}

/** A platform that sends messages through web sockets. */
export class SocketPlatform {
  readonly sockets = new Set<WebSocket>();
  /** The number of connections that were ever opened. */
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
