// A page in a browser that the host controls. Its connection ends with the browser, and is replaced when a new one
// starts.
import type { PageLink } from "../bridge/page-link.ts";
import type { PageAccess } from "../browser/access.ts";
import { BrowserGoneError, type Params } from "../browser/pipe.ts";
import type { PageSession } from "../browser/window-browser.ts";
import { Emitter } from "../emitter.ts";
import type { Off, Page } from "../host.ts";
import { withBuild, withoutBuild } from "../server/page-address.ts";
import { answerSyncCalls } from "./sync-calls.ts";

type PageEvents = {
  loaded: () => void;
  closed: () => void;
  failed: (reason: string) => void;
  gone: (end: { reason: string; exitCode: number }) => void;
  leave: (url: string) => void;
};

export interface DrivenPageOptions {
  id: number;
  origin: string;
  /** The folder of the pages at this origin. */
  pagesFolder: string;
  link: PageLink;
  /** Runs before the scripts of each document. Null for a page that sends no requests. */
  script: Promise<string> | null;
  answerBlocking(question: string): Promise<string | undefined>;
  /** Opens a window for the page and connects it. */
  openWindow(): Promise<void>;
}

interface Frame {
  parentId?: string;
  url: string;
  urlFragment?: string;
  /** Only set for the browser's own error page. */
  unreachableUrl?: string;
}

/** How long to wait for a page to save. A page that hangs is closed after that. */
export const SAVE_PATIENCE_MS = 4000;

/** The error of a load that was replaced by another one. */
const ABORTED = "net::ERR_ABORTED";

export class DrivenPage implements Page {
  readonly id: number;
  readonly #options: DrivenPageOptions;
  readonly #events = new Emitter<PageEvents>();
  #session: PageSession | null = null;
  #url = "";
  #closed = false;
  #loads = 0;
  /**
   * True if one of the program's documents has begun to load. The browser's empty pages and error pages don't count.
   */
  #begun = false;

  constructor(options: DrivenPageOptions) {
    this.id = options.id;
    this.#options = options;
    options.link.on("leave", (url) => this.#events.emit("leave", url));
  }

  on(event: keyof PageEvents, listener: (...args: never[]) => void): Off {
    return this.#events.on(event, listener as () => void);
  }

  url(): string {
    return this.#url;
  }

  alive(): boolean {
    return !this.#closed;
  }

  /** True while the core itself sends the page to another document. */
  get isLoading(): boolean {
    return this.#loads > 0;
  }

  get session(): PageSession | null {
    return this.#session;
  }

  send(channel: string, ...args: unknown[]): void {
    this.#options.link.sendEvent(channel, args);
  }

  load(url: string): Promise<void> {
    this.#url = url;
    const { origin, pagesFolder } = this.#options;
    return this.#go("Page.navigate", { url: url.startsWith("/") ? origin + withBuild(pagesFolder, url) : url });
  }

  reload(): void {
    const reloading = this.#session ? this.#go("Page.reload", {}) : this.load(this.#url);
    // The failure is reported by the event "failed".
    reloading.catch(() => {});
  }

  /**
   * Opens a new window for the page. The old one stays until then, since the browser ends with its last window. The old
   * page can still save.
   */
  async moveToNewWindow(): Promise<void> {
    const old = this.#session;
    this.#session = null;
    this.#loads++;
    this.#options.link.expectPage();
    try {
      await this.#options.openWindow();
      if (old) await endInOrder(old);
      // The failure is reported by the event "failed".
      await this.load(this.#url).catch(() => {});
    } catch (error) {
      old?.end();
      this.#events.emit("failed", (error as Error).message);
    } finally {
      this.#loads--;
    }
  }

  async run(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.#live().send("Runtime.evaluate", {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(describeException(exceptionDetails));
    return (result as { value?: unknown }).value;
  }

  access(): PageAccess | null {
    const session = this.#session;
    if (!session) return null;
    return {
      run: (expression) => this.run(expression),
      command: (method, params) => session.send(method, params as Params),
    };
  }

  /** Uses an empty page of the browser for this page. */
  async attach(session: PageSession): Promise<void> {
    this.#session = session;
    // The empty page may still be loading. This must not be taken for one of the program's documents.
    this.#begun = false;
    session.events.on("crash", (crash) => this.#events.emit("gone", crash));
    session.events.on("popup", (url) => this.#events.emit("leave", url));
    session.events.on("end", (reason) => {
      if (session === this.#session) this.#onSessionEnd(reason === "closed");
    });
    session.on("Page.frameNavigated", ({ frame }) => this.#onNavigated(frame as Frame));
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === session.targetId) this.#url = this.#shorten(url as string);
    });
    session.on("Page.loadEventFired", () => this.#onLoaded(session));
    const { script, answerBlocking } = this.#options;
    const source = await script;
    await Promise.all([
      session.send("Page.enable"),
      source !== null && answerSyncCalls(session, answerBlocking),
      source !== null && session.send("Page.addScriptToEvaluateOnNewDocument", { source }),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  /** Called if the page's window is gone or was never opened. */
  end(): void {
    this.#closed = true;
    this.#options.link.forgetPage();
    this.#events.emit("closed");
  }

  async #go(command: "Page.navigate" | "Page.reload", params: Params): Promise<void> {
    this.#loads++;
    this.#options.link.expectPage();
    try {
      if (!this.#session) await this.#options.openWindow();
      await this.#live().prepared;
      const loaded = this.#nextLoad();
      const { errorText } = await this.#live().send(command, params);
      if (errorText && errorText !== ABORTED) throw new Error(errorText as string);
      if (!errorText) await loaded;
    } catch (error) {
      this.#events.emit("failed", (error as Error).message);
      throw error;
    } finally {
      this.#loads--;
    }
  }

  #nextLoad(): Promise<void> {
    const offs: Off[] = [];
    const loaded = new Promise<void>((resolve, reject) => {
      offs.push(this.#events.on("loaded", resolve));
      for (const end of ["gone", "closed"] as const) {
        offs.push(this.#events.on(end, () => reject(new BrowserGoneError())));
      }
    });
    const over = loaded.finally(() => {
      for (const off of offs) off();
    });
    // Avoids an unhandled rejection if the load has failed before.
    over.catch(() => {});
    return over;
  }

  #onNavigated({ parentId, url, urlFragment = "", unreachableUrl }: Frame): void {
    if (parentId) return;
    const address = this.#shorten(url + urlFragment);
    this.#begun = address !== "about:blank" && !unreachableUrl;
    if (this.#begun) this.#url = address;
  }

  #onLoaded(session: PageSession): void {
    if (!this.#begun) return;
    // "Back" must not lead to the blank page that the window began with.
    session.send("Page.resetNavigationHistory").catch(() => {});
    // Simulates a click, since browsers only let a page ask before it is closed, or play a sound, after a person has
    // used it.
    session.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    this.#events.emit("loaded");
  }

  #onSessionEnd(closed: boolean): void {
    this.#session = null;
    if (closed) {
      this.end();
      return;
    }
    this.#options.link.forgetPage();
    this.#events.emit("gone", { reason: "browser-ended", exitCode: 0 });
  }

  #live(): PageSession {
    if (!this.#session) throw new BrowserGoneError();
    return this.#session;
  }

  /** Returns the path for addresses at the application's origin, as they were requested. */
  #shorten(url: string): string {
    const { origin } = this.#options;
    return url.startsWith(`${origin}/`) ? withoutBuild(url.slice(origin.length)) : url;
  }
}

async function endInOrder(session: PageSession): Promise<void> {
  const ended = new Promise<void>((resolve) => session.events.on("end", () => resolve()));
  const force = setTimeout(() => session.end(), SAVE_PATIENCE_MS);
  session.send("Page.close").catch(() => {});
  await ended;
  clearTimeout(force);
}

function describeException(details: unknown): string {
  const { text, exception } = details as { text: string; exception?: { description?: string } };
  return exception?.description ?? text;
}
