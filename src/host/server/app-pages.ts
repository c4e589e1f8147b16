// Serves the program's own pages, and handles their requests that don't use a socket.
import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { HOST_PATH, SECRET_HEADER } from "../bridge/messages.ts";
import type { PageLink } from "../bridge/page-link.ts";
import { START_PATH } from "../browser/start-page.ts";
import { isPresentBuild, pageFile } from "./page-address.ts";
import { sendFile, sendStatus } from "./send-file.ts";
import { hasCookie, type SessionCookie } from "./session-cookie.ts";

export interface AppPagesOptions {
  pagesFolder: string;
  cookie: SessionCookie;
  findLink(secret: string): PageLink | undefined;
  /** Called first for each request for a page. True if it has answered the request. */
  intercept?(request: IncomingMessage, response: ServerResponse, url: URL): Promise<boolean>;
}

export function createAppPages({ pagesFolder, cookie, findLink, intercept }: AppPagesOptions) {
  return async function answerApp(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "/", `http://${request.headers.host}`);
    response.setHeader("X-Frame-Options", "SAMEORIGIN");
    response.setHeader("Referrer-Policy", "no-referrer");

    if (url.pathname === `${HOST_PATH}/message` && request.method === "POST") {
      await takeMessage(request, response);
    } else if (await intercept?.(request, response, url)) {
      // Already answered.
    } else if (url.pathname === START_PATH) {
      // Stays open until the browser leaves it.
    } else if (!hasCookie(request, cookie)) {
      sendStatus(response, 403);
    } else if (url.pathname === `${HOST_PATH}/ready`) {
      // A driven page that has lost its connection asks whether it can reload. It always can: the page only exists as
      // long as the core.
      sendStatus(response, 204);
    } else {
      await servePage(request, response, url);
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

  async function servePage(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const file = pageFile(pagesFolder, url.pathname);
    if (!file) return sendStatus(response, 404);
    // The names of the assets contain a hash of their content.
    const immutable = url.pathname.startsWith("/assets/") || isPresentBuild(url, file);
    await sendFile(request, response, file, { immutable });
  }
}
