// Lets a person's own browser show the program, where there is no screen for a window. The printed address holds a key that
// works once; after that a cookie opens, also for the core that follows a relaunch. Each page gets its bridge as its first
// script, written into its text.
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
  /** Path of the page that the printed address leads to; null before there is one. */
  mainPage(): string | null;
  /** The script for the window that shows this path; null when there is no such window. */
  scriptFor(path: string): Promise<string> | null;
}

export interface HandDoor {
  /** A key that has not been used yet. */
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
