// The one HTTP server of the host. It listens on this computer only, answers for its own host names only, and hands each
// request to the application's pages or to the local files.
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import { HOST_PATH } from "../bridge/messages.ts";
import { APP_HOST, FILE_HOST_ENDING, splitHost } from "./origins.ts";
import { sendStatus } from "./send-file.ts";

/** Windows refuses a port that it keeps for itself. */
const TAKEN = ["EADDRINUSE", "EACCES"];
/** The connection of another program, or a core that is just ending, may hold the wanted port for a moment. */
const PATIENCE_MS = 5000;
const RETRY_MS = 100;

export interface ServerOptions {
  /** A new one is drawn when this one stays in use, or is absent. */
  port?: number;
  /** Zero, which lets the system choose, unless others are better. */
  drawPort?(): number;
  /** Whether addresses carry a port. Those of a driven browser never do, so no other browser gets an answer then. */
  withPort: boolean;
  answerApp(request: IncomingMessage, response: ServerResponse): Promise<void>;
  answerFile(request: IncomingMessage, response: ServerResponse, token: string): Promise<void>;
  /** A socket that a page of ours has opened; it has not shown its secret yet. */
  onSocket(socket: WebSocket, connection: Duplex): void;
}

export interface PageServer {
  readonly port: number;
  close(): void;
}

export async function startServer(options: ServerOptions): Promise<PageServer> {
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 31 - 1, perMessageDeflate: false });
  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error(`[host] ${request.url} could not be answered:`, error);
      if (response.headersSent) response.destroy();
      else sendStatus(response, 500);
    });
  });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const name = ownHostName(request.headers.host);
    if (name === APP_HOST) await options.answerApp(request, response);
    else if (name) await options.answerFile(request, response, name.slice(0, -FILE_HOST_ENDING.length));
    else sendStatus(response, 421);
  }

  function ownHostName(host = ""): string | null {
    const [name, port] = splitHost(host);
    const isOurs = name === APP_HOST || name.endsWith(FILE_HOST_ENDING);
    return isOurs && Boolean(port) === options.withPort ? name : null;
  }

  server.on("upgrade", (request: IncomingMessage, connection: Duplex, head: Buffer) => {
    // From here on the server no longer listens for its errors. A broken connection closes, which is all that matters.
    connection.on("error", () => {});
    const { host, origin } = request.headers;
    const allowed =
      ownHostName(host) === APP_HOST && origin === `http://${host}` && request.url === `${HOST_PATH}/socket`;
    if (!allowed) connection.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    else sockets.handleUpgrade(request, connection, head, (socket) => options.onSocket(socket, connection));
  });

  await listen(server, options);
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      for (const socket of sockets.clients) socket.terminate();
      server.close();
      server.closeAllConnections();
    },
  };
}

async function listen(
  server: ReturnType<typeof createServer>,
  { port: wanted, drawPort = () => 0 }: Pick<ServerOptions, "port" | "drawPort">,
): Promise<void> {
  const end = performance.now() + (wanted ? PATIENCE_MS : 0);
  for (let port = wanted ?? drawPort(); ; ) {
    try {
      const listening = once(server, "listening");
      server.listen(port, "127.0.0.1");
      await listening;
      return;
    } catch (error) {
      if (port === 0 || !TAKEN.includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
    }
    if (performance.now() < end) await pause(RETRY_MS);
    else port = drawPort();
  }
}
