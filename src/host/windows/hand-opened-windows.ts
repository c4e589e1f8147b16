// Windows for a computer without a screen. People open the first one with a printed address. The others are opened in
// new tabs.
import { PageLink } from "../bridge/page-link.ts";
import { buildPageScript } from "../bridge/script.ts";
import type { ChannelRegistry } from "../channel.ts";
import type { Caller, HostWindow, WindowOptions } from "../host.ts";
import type { WindowHost } from "./driven-windows.ts";
import { createHandOpenedWindow } from "./hand-opened-window.ts";

/** If a page has lost its connection and is still open, it connects again within this time. */
const RETURN_MS = 5000;

export interface HandOpenedWindowsOptions {
  channel: ChannelRegistry;
  /** Prints the address of the first window. */
  invite(): void;
  /** True if a page of the program's last run may still be open. It connects by itself. */
  expectsReturn: boolean;
}

export interface HandOpenedHost extends WindowHost {
  mainPage(): string | null;
  scriptFor(path: string): Promise<string> | null;
}

interface Entry {
  window: HostWindow;
  link: PageLink;
  bridgeScript: string;
}

export function createHandOpenedWindows({ channel, invite, expectsReturn }: HandOpenedWindowsOptions): HandOpenedHost {
  const windows: HostWindow[] = [];
  /** The windows that a browser can show. Pages that send no requests, such as the one at start, are never shown. */
  const shown: Entry[] = [];
  let lastId = 0;

  function openBeside(url: string): boolean {
    const entry = shown.find(({ link }) => link.isConnected);
    entry?.link.navigate("open", url);
    return entry !== undefined;
  }

  function present(entry: Entry): void {
    if (entry.link.isConnected || !entry.window.alive()) return;
    if (entry === shown[0] || !openBeside(entry.window.page.url())) invite();
  }

  /**
   * The first window stays when its tab is closed, since the program goes on too. Other windows are closed with their
   * tabs.
   */
  function onLost(entry: Entry): void {
    setTimeout(() => {
      if (entry === shown[0]) present(entry);
      else if (!entry.link.isConnected) entry.window.close();
    }, RETURN_MS).unref();
  }

  async function create(options: WindowOptions): Promise<HostWindow> {
    const { bridgeScript } = options;
    // Filled in below, since the connection and the window need each other.
    const caller = {} as { -readonly [key in keyof Caller]: Caller[key] };
    const link = new PageLink(channel, caller);
    const window = createHandOpenedWindow({
      id: ++lastId,
      window: options,
      link,
      present: () => shown.filter((entry) => entry.window === window).forEach(present),
    });
    caller.window = window;
    caller.page = window.page;
    windows.push(window);
    window.on("closed", () => windows.splice(windows.indexOf(window), 1));
    if (bridgeScript) show({ window, link, bridgeScript }, options);
    return window;
  }

  function show(entry: Entry, { hidden }: WindowOptions): void {
    shown.push(entry);
    entry.window.on("closed", () => shown.splice(shown.indexOf(entry), 1));
    entry.link.on("lost", () => onLost(entry));
    if (entry !== shown[0]) {
      if (!hidden) present(entry);
    } else if (expectsReturn) {
      onLost(entry);
    } else {
      invite();
    }
  }

  return {
    windows: {
      create,
      all: () => [...windows],
      focused: () => windows.find((window) => window.isFocused()) ?? null,
    },
    findLink: (secret) => shown.find(({ link }) => link.secret === secret)?.link,
    mainPage: () => shown[0]?.window.page.url() ?? null,
    scriptFor(path) {
      const entry = shown.find(({ window }) => window.page.url() === path);
      return entry ? buildPageScript({ secret: entry.link.secret, bridgeScript: entry.bridgeScript }) : null;
    },
    browser: {
      page(wanted) {
        const entry = shown.find(({ window, link }) => link.isConnected && (!wanted || window === wanted));
        return entry ? { run: (expression) => entry.link.run(expression) } : null;
      },
      openBeside,
      // The pages stay open, and load again when the program is back.
      closePages: async () => {},
      end: async () => {},
    },
  };
}
