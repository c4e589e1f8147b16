// A window in a browser that the host controls. If the browser crashes, this object stays, and showing it or loading
// its page opens a new window.

import type { PageLink } from "../bridge/page-link.ts";
import type { PageSession, WindowBrowser } from "../browser/window-browser.ts";
import { askListeners, Emitter } from "../emitter.ts";
import type { Holdable, HostWindow, Off, Page, Rect, WindowOptions } from "../host.ts";
import type { Conceal } from "../panels/conceal.ts";
import { DrivenPage, type DrivenPageOptions, SAVE_PATIENCE_MS } from "./driven-page.ts";
import { type FrameChange, WindowFrame } from "./window-frame.ts";

type WindowEvents = {
  [event in "ready" | "show" | "focus" | "blur" | "moved" | "resized" | "closed"]: () => void;
} & { close: (event: Holdable) => void };

/** How often the window's position is read, since the protocol has no event for it. */
const LOOK_MS = 500;

export interface DrivenWindowOptions {
  window: WindowOptions;
  browser: WindowBrowser;
  link: PageLink;
  page: Omit<DrivenPageOptions, "link" | "openWindow">;
  /** False if there is no screen, where nobody can move a window. */
  visible: boolean;
  /** Present if a hidden window can be removed from the system's bar. */
  concealer?(page: Page): Conceal;
  /** True if only people can show a minimised window again. To show it, a new window is opened then. */
  staysMinimized?: boolean;
}

export class DrivenWindow implements HostWindow {
  readonly id: number;
  readonly page: DrivenPage;
  readonly isPanel: boolean;
  readonly #conceal: Conceal | undefined;
  readonly #browser: WindowBrowser;
  readonly #look: Pick<WindowOptions, "title" | "background">;
  readonly #events = new Emitter<WindowEvents>();
  readonly #frame: WindowFrame;
  readonly #looking: NodeJS.Timeout | undefined;
  readonly #staysMinimized: boolean;
  #opening: Promise<void> | null = null;
  #hidden: boolean;
  #focused = false;
  #ready = false;
  /** "agreed": the listeners have allowed the close. "decided": the core closes the window itself, without asking. */
  #closing: "no" | "agreed" | "decided" = "no";

  constructor({ window, browser, link, page, visible, concealer, staysMinimized = false }: DrivenWindowOptions) {
    this.id = page.id;
    this.#browser = browser;
    this.#look = window;
    this.#hidden = Boolean(window.hidden);
    this.#frame = new WindowFrame({
      place: { x: window.x, y: window.y, width: window.width, height: window.height },
      minWidth: window.minWidth,
      minHeight: window.minHeight,
      state: window.maximized ? "maximized" : "normal",
      onChange: (change) => this.#onFrameChange(change),
    });
    if (window.hidden) this.#frame.minimize();
    this.page = new DrivenPage({
      ...page,
      link,
      openWindow: () => {
        this.#opening ??= this.#open().finally(() => {
          this.#opening = null;
        });
        return this.#opening;
      },
    });
    this.isPanel = Boolean(window.panel);
    this.#staysMinimized = staysMinimized && !this.isPanel;
    this.#conceal = concealer?.(this.page);
    this.page.on("loaded", () => this.#onLoaded());
    this.page.on("gone", () => this.#setFocused(false));
    this.page.on("closed", () => this.#onClosed());
    link.on("state", (state) => {
      if (state === "focus" || state === "blur") this.#setFocused(state === "focus");
      else if (state !== "loaded") void this.#frame.look();
    });
    if (visible && !this.isPanel) this.#looking = setInterval(() => void this.#frame.look(), LOOK_MS);
    this.#looking?.unref();
  }

  on(event: keyof WindowEvents, listener: (event: Holdable) => void): Off {
    return this.#events.on(event, listener);
  }

  show(): void {
    const isStuck = this.#hidden && this.#staysMinimized;
    this.#hidden = false;
    this.#conceal?.(false);
    if (isStuck && this.page.session) void this.page.moveToNewWindow();
    else if (!this.page.session && !this.#opening) this.page.reload();
    this.focus();
    this.#events.emit("show");
  }

  hide(): void {
    this.#hidden = true;
    this.#frame.minimize();
    this.#conceal?.(true);
  }

  focus(): void {
    if (this.#frame.state === "minimized") this.#frame.restore();
    this.page.session?.send("Page.bringToFront").catch(() => {});
  }

  minimize(): void {
    this.#frame.minimize();
  }

  maximize(): void {
    this.#frame.maximize();
  }

  restore(): void {
    this.#frame.restore();
  }

  isVisible(): boolean {
    return this.alive() && !this.#hidden;
  }

  isMinimized(): boolean {
    return !this.#hidden && this.#frame.state === "minimized";
  }

  isMaximized(): boolean {
    return this.#frame.openState === "maximized";
  }

  isFocused(): boolean {
    return this.#focused;
  }

  isFullScreen(): boolean {
    return this.#frame.state === "fullscreen";
  }

  leaveFullScreen(): Promise<void> {
    return this.#frame.leaveFullScreen();
  }

  bounds(): Rect {
    return this.#frame.bounds;
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#frame.setBounds(bounds);
  }

  alive(): boolean {
    return this.page.alive();
  }

  close(): void {
    if (this.page.session) this.#closePage(this.page.session);
    else if (this.#isAllowedToClose()) this.page.end();
  }

  destroy(): void {
    this.#closing = "decided";
    this.close();
  }

  async #open(): Promise<void> {
    const session = await this.#browser.open(this.#frame.place);
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      const accept = this.page.isLoading || this.#isAllowedToClose();
      // A test that is connected to the browser may have answered already.
      session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    });
    // Shows title and colour at once, since the window may be visible before its page has loaded.
    const { title = "", background = "" } = this.#look;
    const look = `document.title = ${JSON.stringify(title)};
      document.documentElement.style.background = ${JSON.stringify(background)}`;
    await Promise.all([
      this.#frame.attach(session),
      this.page.attach(session),
      session.send("Runtime.evaluate", { expression: look }),
    ]);
    if (!this.alive()) this.#closePage(session);
  }

  #closePage(session: PageSession): void {
    // Only answered after the page has saved and if nothing prevents the close.
    session.send("Page.close").catch(() => {});
    if (this.#closing === "no") return;
    const force = setTimeout(() => session.end(), SAVE_PATIENCE_MS);
    this.page.on("closed", () => clearTimeout(force));
  }

  #isAllowedToClose(): boolean {
    const held = this.#closing === "no" && askListeners((event) => this.#events.emit("close", event));
    if (!held && this.#closing === "no") this.#closing = "agreed";
    return !held;
  }

  #onLoaded(): void {
    // It was a reload, not a close.
    if (this.#closing === "agreed") this.#closing = "no";
    if (this.#ready) return;
    this.#ready = true;
    this.#events.emit("ready");
  }

  #onClosed(): void {
    clearInterval(this.#looking);
    this.#frame.detach();
    this.#setFocused(false);
    // A page without a bridge can't prevent being closed, but the listeners are still called.
    this.#isAllowedToClose();
    this.#events.emit("closed");
  }

  #onFrameChange(change: FrameChange): void {
    if (change !== "state") {
      this.#events.emit(change);
    } else if (this.#hidden && this.#frame.state !== "minimized") {
      // The person has shown the window again from the system's bar.
      this.#hidden = false;
      this.#events.emit("show");
    }
  }

  #setFocused(focused: boolean): void {
    if (this.#focused === focused) return;
    this.#focused = focused;
    this.#events.emit(focused ? "focus" : "blur");
  }
}
