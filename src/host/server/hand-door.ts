// Shows the program in a person's own browser if there is no screen for a window. The printed address contains a key
// that can be used once. After that, a cookie gives access, even after the program has started itself again. Each
// page's text contains the script that connects it to the core.
import { readFile } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { HOST_PATH } from "../bridge/messages.ts";
import { pageFile } from "./app-pages.ts";
import { sendStatus } from "./send-file.ts";
import { hasCookie, isSecret, newSecret, type SessionCookie } from "./session-cookie.ts";

const NOT_ALLOWED = "此地址已经用过。请使用程序最后显示的地址。";
const HEAD = /^(\s*<!doctype[^>]*>)?(\s*<html[^>]*>)?(\s*<head[^>]*>)?/i;

export interface HandDoorOptions {
  pagesFolder: string;
  cookie: SessionCookie;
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

export function createHandDoor({ pagesFolder, cookie, mainPage, scriptFor }: HandDoorOptions): HandDoor {
  let key: string | null = null;

  async function intercept(request: IncomingMessage, response: ServerResponse, url: URL): Promise<boolean> {
    if (url.pathname === `${HOST_PATH}/ready`) {
      const isReady = hasCookie(request, cookie) && scriptFor(url.searchParams.get("page") ?? "") !== null;
      sendStatus(response, isReady ? 204 : 503);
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
    const script = scriptFor(url.pathname + url.search);
    const file = pageFile(pagesFolder, url.pathname);
    if (!script || !file) return false;
    const page = await readFile(file, "utf8");
    response.writeHead(200, { "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" });
    response.end(withFirstScript(page, await script));
    return true;
  }

  function enter(request: IncomingMessage, response: ServerResponse, given: string): void {
    const isNew = key !== null && isSecret(given, key);
    const page = mainPage();
    if (!page || !(isNew || hasCookie(request, cookie))) {
      sendStatus(response, 403, NOT_ALLOWED);
      return;
    }
    if (isNew) key = null;
    response.setHeader("Set-Cookie", `${cookie.name}=${cookie.value}; Path=/; HttpOnly; SameSite=Lax`);
    response.writeHead(302, { Location: page, "Cache-Control": "no-store" }).end();
  }

  return {
    key() {
      key ??= newSecret();
      return key;
    },
    intercept,
  };
}

function withFirstScript(page: string, script: string): string {
  const text = script.replaceAll("</script", "<\\/script").replaceAll("<!--", "<\\!--");
  return page.replace(HEAD, (start) => `${start}<script>${text}</script>`);
}
