// Serves the application's own pages, and takes what a page says outside its socket. Every request must bring the cookie
// of this run's browser.
import { timingSafeEqual } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join, normalize, sep } from "node:path";
import { buffer } from "node:stream/consumers";
import { HOST_PATH, SECRET_HEADER } from "../bridge/messages.ts";
import type { PageLink } from "../bridge/page-link.ts";
import { sendFile, sendStatus } from "./send-file.ts";

export const SESSION_COOKIE = "velmora-session";
/** An empty page for the browser's first window, until its bridge is in place. */
export const START_PATH = `${HOST_PATH}/start`;

export interface AppPagesOptions {
  pagesFolder: string;
  session: string;
  findLink(secret: string): PageLink | undefined;
  /** Has the first word on requests for pages; true when it has answered. */
  intercept?(request: IncomingMessage, response: ServerResponse, url: URL): Promise<boolean>;
}

export function createAppPages({ pagesFolder, session, findLink, intercept }: AppPagesOptions) {
  return async function answerApp(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "/", `http://${request.headers.host}`);
    response.setHeader("X-Frame-Options", "SAMEORIGIN");
    response.setHeader("Referrer-Policy", "no-referrer");

    if (url.pathname === START_PATH) {
      response.writeHead(200, { "Content-Type": "text/html" }).end("<!doctype html><title>Velmora个人版</title>");
    } else if (url.pathname === `${HOST_PATH}/message` && request.method === "POST") {
      await takeMessage(request, response);
    } else if (await intercept?.(request, response, url)) {
      // Answered.
    } else if (!hasSession(request, session)) {
      sendStatus(response, 403);
    } else {
      const file = pageFile(pagesFolder, url.pathname);
      if (file) sendFile(request, response, file, { immutable: url.pathname.startsWith("/assets/") });
      else sendStatus(response, 404);
    }
  };

  async function takeMessage(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const link = findLink(String(request.headers[SECRET_HEADER]));
    if (!link) {
      sendStatus(response, 403);
      return;
    }
    const body = await buffer(request);
    link.receive(request.headers["content-type"] === "text/plain" ? body.toString() : body);
    sendStatus(response, 204);
  }
}

export function hasSession(request: IncomingMessage, session: string): boolean {
  const cookies = (request.headers.cookie ?? "").split("; ");
  return cookies.some((cookie) => isSecret(cookie, `${SESSION_COOKIE}=${session}`));
}

export function isSecret(given: string, secret: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(secret)];
  return left.length === right.length && timingSafeEqual(left, right);
}

/** Null for a path that leaves the folder. */
export function pageFile(folder: string, path: string): string | null {
  const file = normalize(join(folder, decodeURIComponent(path)));
  return file.startsWith(normalize(folder) + sep) ? file : null;
}
