// The windows in a browser that the host controls.
import { createCodec } from "../bridge/codec.ts";
import type { BlockingMessage, ToPage } from "../bridge/messages.ts";
import { PageLink } from "../bridge/page-link.ts";
import { buildPageScript } from "../bridge/script.ts";
import type { BrowserAccess } from "../browser/access.ts";
import type { WindowBrowser } from "../browser/window-browser.ts";
import type { ChannelRegistry } from "../channel.ts";
import type { Caller, HostWindow, WindowOptions, Windows } from "../host.ts";
import { DrivenWindow, type DrivenWindowOptions } from "./driven-window.ts";

export interface WindowHost {
  windows: Windows;
  browser: BrowserAccess;
  findLink(secret: string): PageLink | undefined;
}

export interface DrivenWindowsOptions extends Pick<DrivenWindowOptions, "concealer" | "staysMinimized"> {
  browser: WindowBrowser;
  channel: ChannelRegistry;
  origin: string;
  pagesFolder: string;
  /** False if there is no screen. */
  visible: boolean;
}

export function createDrivenWindows({
  browser,
  channel,
  origin,
  pagesFolder,
  visible,
  ...system
}: DrivenWindowsOptions): WindowHost {
  const codec = createCodec();
  const open = new Map<DrivenWindow, PageLink>();
  let lastId = 0;

  async function create(options: WindowOptions): Promise<HostWindow> {
    const id = ++lastId;
    // Filled in below, since the connection and the window need each other.
    const caller = {} as { -readonly [key in keyof Caller]: Caller[key] };
    const link = new PageLink(channel, caller);
    const { bridgeScript } = options;
    // Not awaited, so that the browser starts at the same time.
    const script = bridgeScript ? buildPageScript({ secret: link.secret, origin, bridgeScript }) : null;
    const answerBlocking = async (question: string): Promise<string | undefined> => {
      const message = codec.decode(question) as BlockingMessage;
      if (message[0] === "save") {
        const answer = await channel.callSync(caller, message[1], message[2]);
        return answer === undefined ? undefined : codec.encodeText(answer);
      }
      const [, id, name, args] = message;
      const answer = await channel.call(caller, name, args).then(
        (value): ToPage => ["reply", id, value],
        (error): ToPage => ["failure", id, (error as Error).message],
      );
      return codec.encodeText(answer);
    };
    const window = new DrivenWindow({
      window: options,
      browser,
      link,
      page: { id, origin, pagesFolder, script, answerBlocking },
      visible,
      ...system,
    });
    caller.window = window;
    caller.page = window.page;
    open.set(window, link);
    window.on("closed", () => open.delete(window));
    // The failure is reported by the event "failed".
    window.page.load(options.url).catch(() => {});
    return window;
  }

  const all = ({ withPanels = false } = {}) => [...open.keys()].filter((window) => withPanels || !window.isPanel);
  const firstPage = (windows: DrivenWindow[]) =>
    windows.map(({ page }) => page.access()).find((page) => page !== null) ?? null;
  const showsOurPage = (window: DrivenWindow) => window.page.url().startsWith("/");

  return {
    windows: { create, all, focused: () => all().find((window) => window.isFocused()) ?? null },
    findLink: (secret) => [...open.values()].find((link) => link.secret === secret),
    browser: {
      page: (wanted) => firstPage(all().filter((window) => (wanted ? window === wanted : showsOurPage(window)))),
      panelPage: () => firstPage(all({ withPanels: true }).filter(showsOurPage)),
      openBeside: () => false,
      async closePages() {
        for (const window of all({ withPanels: true })) {
          if (!window.alive()) continue;
          const closed = new Promise<void>((resolve) => window.on("closed", () => resolve()));
          window.destroy();
          await closed;
        }
      },
      end: () => browser.end(),
    },
  };
}
