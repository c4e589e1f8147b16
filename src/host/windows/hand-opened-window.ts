// A window that is a tab in a person's own browser, which the host can't control. It counts as open even if nobody
// looks at it.
import type { PageLink } from "../bridge/page-link.ts";
import { askListeners, Emitter } from "../emitter.ts";
import type { Holdable, HostWindow, Page, Rect, WindowOptions } from "../host.ts";

type WindowEvents = {
  [event in "ready" | "show" | "focus" | "blur" | "moved" | "resized" | "closed"]: () => void;
} & { close: (event: Holdable) => void };
type PageEvents = { [event in "loaded" | "closed"]: () => void };

export interface HandOpenedOptions {
  id: number;
  window: WindowOptions;
  link: PageLink;
  /** Opens the window's page in a browser. */
  present(): void;
}

export function createHandOpenedWindow({ id, window: options, link, present }: HandOpenedOptions): HostWindow {
  const events = new Emitter<WindowEvents>();
  const pageEvents = new Emitter<PageEvents>();
  let url = options.url;
  let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height };
  let visible = !options.hidden;
  let focused = false;
  let ready = false;
  let closed = false;

  function onLoaded(): void {
    pageEvents.emit("loaded");
    if (ready) return;
    ready = true;
    events.emit("ready");
  }

  function setFocused(value: boolean): void {
    if (focused === value) return;
    focused = value;
    events.emit(value ? "focus" : "blur");
  }

  function end(): void {
    if (closed) return;
    closed = true;
    setFocused(false);
    link.end("窗口已关闭。");
    pageEvents.emit("closed");
    events.emit("closed");
  }

  link.on("state", (state) => {
    if (state === "loaded") onLoaded();
    else if (state === "focus" || state === "blur") setFocused(state === "focus");
  });
  link.on("lost", () => setFocused(false));
  // Nobody can see a page without a bridge, but callers that wait for it must go on.
  if (!options.bridgeScript) setImmediate(onLoaded);

  const page: Page = {
    id,
    url: () => url,
    async load(next) {
      url = next;
      link.navigate("go", next);
    },
    reload: () => link.navigate("go", url),
    send: (channel, ...args) => link.sendEvent(channel, args),
    run: (script) => link.run(script),
    alive: () => !closed,
    on: pageEvents.on.bind(pageEvents) as Page["on"],
  };

  return {
    id,
    page,
    on: events.on.bind(events) as HostWindow["on"],
    show() {
      visible = true;
      present();
      events.emit("show");
    },
    hide() {
      visible = false;
    },
    focus: () => {},
    minimize: () => {},
    maximize: () => {},
    restore: () => {},
    isVisible: () => !closed && visible,
    isMinimized: () => false,
    isMaximized: () => false,
    isFullScreen: () => false,
    async leaveFullScreen() {},
    isFocused: () => focused,
    bounds: () => bounds,
    setBounds(change) {
      bounds = { ...bounds, ...change };
    },
    close() {
      if (!askListeners((event) => events.emit("close", event))) end();
    },
    destroy: end,
    alive: () => !closed,
  };
}
