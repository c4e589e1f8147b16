import { askListeners, Emitter } from "../emitter.ts";
import type { Holdable, HostWindow, Page, Rect, WindowOptions, Windows } from "../host.ts";
import type { Recorder } from "./fake-host.ts";

export interface FakePage extends Page {
  /** Events that the core sent, in order: the channel, then its arguments. */
  readonly sent: [channel: string, ...args: unknown[]][];
  /** The arguments of each event on one channel. */
  sentOn(channel: string): unknown[][];
  /** Scripts that the core ran in the page. They give nothing back. */
  readonly scripts: string[];
  /** Plays what happens to a page. */
  emit(event: "loaded" | "closed"): void;
  emit(event: "failed" | "leave", text: string): void;
  emit(event: "gone", end: { reason: string; exitCode: number }): void;
}

export interface FakeWindow extends HostWindow {
  readonly options: WindowOptions;
  readonly page: FakePage;
  /** Plays what a person does to the window. */
  emit(event: "ready" | "show" | "focus" | "blur" | "moved" | "resized"): void;
}

export interface FakeWindows extends Windows {
  create(options: WindowOptions): Promise<FakeWindow>;
  all(options?: { withPanels?: boolean }): FakeWindow[];
  focused(): FakeWindow | null;
  /** The first open window; one is made when there is none. */
  first(): FakeWindow;
}

type WindowEvents = Record<"ready" | "show" | "focus" | "blur" | "moved" | "resized" | "closed", () => void> & {
  close: (event: Holdable) => void;
};
type PageEvents = Record<"loaded" | "closed", () => void> &
  Record<"failed" | "leave", (text: string) => void> & { gone: (end: { reason: string; exitCode: number }) => void };

export function createFakeWindows(record: Recorder): FakeWindows {
  const open: FakeWindow[] = [];
  let focused: FakeWindow | null = null;
  let lastId = 0;

  function createWindow(options: WindowOptions): FakeWindow {
    const id = ++lastId;
    const events = new Emitter<WindowEvents>();
    const page = createFakePage(id, options.url, () => open.includes(window));
    let state: "normal" | "minimized" | "maximized" = options.maximized ? "maximized" : "normal";
    let visible = !options.hidden;
    let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height };

    const end = (): void => {
      if (!open.includes(window)) return;
      open.splice(open.indexOf(window), 1);
      if (focused === window) focused = null;
      page.emit("closed");
      events.emit("closed");
    };
    const window: FakeWindow = {
      id,
      options,
      page,
      emit(event) {
        if (event === "focus") focused = window;
        if (event === "blur" && focused === window) focused = null;
        events.emit(event);
      },
      on: events.on.bind(events) as HostWindow["on"],
      show() {
        visible = true;
        events.emit("show");
      },
      hide() {
        visible = false;
        if (focused === window) focused = null;
      },
      focus() {
        focused = window;
        events.emit("focus");
      },
      minimize() {
        state = "minimized";
      },
      maximize() {
        state = "maximized";
      },
      restore() {
        state = "normal";
      },
      isVisible: () => visible && state !== "minimized",
      isMinimized: () => state === "minimized",
      isMaximized: () => state === "maximized",
      isFocused: () => focused === window,
      isFullScreen: () => false,
      async leaveFullScreen() {},
      bounds: () => ({ ...bounds }),
      setBounds(next) {
        bounds = { ...bounds, ...next };
      },
      close() {
        if (!askListeners((event) => events.emit("close", event))) end();
      },
      destroy: end,
      alive: () => open.includes(window),
    };
    open.push(window);
    return window;
  }

  return {
    async create(options) {
      record("windows.create", options);
      return createWindow(options);
    },
    all: ({ withPanels } = {}) => open.filter((window) => withPanels || !window.options.panel),
    focused: () => focused,
    first: () => open[0] ?? createWindow({ url: "/index.html", width: 1400, height: 900 }),
  };
}

function createFakePage(id: number, firstUrl: string, alive: () => boolean): FakePage {
  const events = new Emitter<PageEvents>();
  let url = firstUrl;
  const sent: FakePage["sent"] = [];
  const scripts: string[] = [];
  return {
    id,
    sent,
    scripts,
    async run(script) {
      scripts.push(script);
    },
    sentOn: (channel) => sent.filter(([name]) => name === channel).map(([, ...args]) => args),
    url: () => url,
    async load(next) {
      url = next;
      events.emit("loaded");
    },
    reload: () => events.emit("loaded"),
    send(channel, ...args) {
      if (alive()) sent.push([channel, ...structuredClone(args)]);
    },
    alive,
    on: events.on.bind(events) as Page["on"],
    emit: events.emit.bind(events) as FakePage["emit"],
  };
}
