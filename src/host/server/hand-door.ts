// Shows the program in a person's own browser if there is no screen for a window. The printed address contains a key
// that can be used until a page is connected. After that, a cookie and the page's key give access, even after the
// program has started itself again (`enter.page.ts`).
import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { HOST_PATH, PAGE_KEY } from "../bridge/messages.ts";
import { pageFile } from "./page-address.ts";
import { sendStatus } from "./send-file.ts";
import { hasCookie, isSecret, newSecret, type SessionCookie } from "./session-cookie.ts";

const NOT_ALLOWED = "此地址已经用过。请使用程序最后显示的地址。";
const HEAD = /^(\s*<!doctype[^>]*>)?(\s*<html[^>]*>)?(\s*<head[^>]*>)?/i;

const SCRIPT_PATH = `${HOST_PATH}/script`;

export interface HandDoorOptions {
  pagesFolder: string;
  cookie: SessionCookie;
  /** What a page must know to be connected. */
  pageKey: string;
  /** Called with the host of each page that gets connected. */
  onPage(host: string): void;
  /** The path of the first page. Null until there is one. */
  mainPage(): string | null;
  /** The script for the window with this path. Null if there is no such window. */
  scriptFor(path: string): Promise<string> | null;
}

export interface HandDoor {
  /** Returns a key that hasn't been used yet. */
  key(): string;
  intercept(request: IncomingMessage, response: ServerResponse, url: URL): Promise<boolean>;
}

export function createHandDoor(options: HandDoorOptions): HandDoor {
  const { pagesFolder, cookie, pageKey, onPage, mainPage, scriptFor } = options;
  let key: string | null = null;
  const knowsPageKey = ({ headers }: IncomingMessage) => isSecret(String(headers[PAGE_KEY]), pageKey);

  async function intercept(request: IncomingMessage, response: ServerResponse, url: URL): Promise<boolean> {
    if (url.pathname === `${HOST_PATH}/ready`) {
      // The new address sets the cookie before its page has come. Until then, an old page of the same tab would be let in
      // by the cookie alone, and reload in place of the new one.
      const isKnown = hasCookie(request, cookie) && knowsPageKey(request);
      sendStatus(response, isKnown && scriptFor(url.searchParams.get("page") ?? "") ? 204 : 503);
      return true;
    }
    if (url.pathname === "/") {
      enter(request, response, url.searchParams.get("key") ?? "");
      return true;
    }
    if (!hasCookie(request, cookie)) {
      sendStatus(response, 403, NOT_ALLOWED);
      return true;
    }
    if (url.pathname === SCRIPT_PATH) {
      const script = scriptFor(url.searchParams.get("page") ?? "");
      if (knowsPageKey(request) && script) {
        key = null;
        onPage(request.headers.host ?? "");
        response.writeHead(200, { "Content-Type": "text/javascript; charset=utf-8", "Cache-Control": "no-store" });
        response.end(await script);
      } else sendStatus(response, 403, NOT_ALLOWED);
      return true;
    }
    const file = pageFile(pagesFolder, url.pathname);
    if (!scriptFor(url.pathname + url.search) || !file) return false;
    const page = await readFile(file, "utf8");
    response.writeHead(200, { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" });
    response.end(withFirstScript(page, await buildEnterScript()));
    return true;
  }

  function enter(request: IncomingMessage, response: ServerResponse, given: string): void {
    const isNew = key !== null && isSecret(given, key);
    const page = mainPage();
    if (!page || !(isNew || hasCookie(request, cookie))) {
      sendStatus(response, 403, NOT_ALLOWED);
      return;
    }
    response.setHeader("Set-Cookie", `${cookie.name}=${cookie.value}; Path=/; HttpOnly; SameSite=Lax`);
    const location = isNew ? `${page}#page-key=${pageKey}` : page;
    response.writeHead(302, { Location: location, "Cache-Control": "no-store" }).end();
  }

  return {
    key() {
      key ??= newSecret();
      return key;
    },
    intercept,
  };
}

/** Imported at run time only, because the core's types don't include those of pages. */
async function buildEnterScript(): Promise<string> {
  const { enterPage } = await import(new URL("enter.page.ts", import.meta.url).href);
  return `(${enterPage})(${JSON.stringify({ scriptPath: SCRIPT_PATH, keyName: PAGE_KEY })})`;
}

function withFirstScript(page: string, script: string): string {
  const text = script.replaceAll("</script", "<\\/script").replaceAll("<!--", "<\\!--");
  return page.replace(HEAD, (start) => `${start}<script>${text}</script>`);
}
