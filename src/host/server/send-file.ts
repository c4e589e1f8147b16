// Answers a request with a file. Adds byte ranges, the type, and headers that prevent the browser from guessing it.
import type { IncomingMessage, ServerResponse } from "node:http";
import { basename, dirname } from "node:path";

export interface SendOptions {
  contentType?: string;
  /** For files whose name changes with their content. */
  immutable?: boolean;
}

export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  file: string,
  options: SendOptions = {},
): Promise<void> {
  // Imported here, because its table of types is large, and the browser would have to wait for it at start.
  const { default: send } = await import("send");
  response.setHeader("X-Content-Type-Options", "nosniff");
  if (options.contentType) response.setHeader("Content-Type", options.contentType);
  // Without a word about it, the browser would use an old file for days, without asking.
  const cache = options.immutable ? { maxAge: "1y", immutable: true } : { maxAge: 0 };
  send(request, `/${encodeURIComponent(basename(file))}`, {
    root: dirname(file),
    dotfiles: "allow",
    index: false,
    ...cache,
  })
    .on("error", (error: { status?: number }) => sendStatus(response, error.status ?? 500))
    .on("directory", () => sendStatus(response, 404))
    .pipe(response);
}

export function sendStatus(response: ServerResponse, status: number, text = ""): void {
  response.writeHead(status, { "Content-Type": "text/plain; charset=utf-8", "X-Content-Type-Options": "nosniff" });
  response.end(text);
}
