// The position and state of a browser window. The core's changes apply to this object at once. The system takes longer,
// and ignores changes while it is busy, so they are repeated until it has carried them out. At all other times, the
// window is read to notice what people do.
import type { Params } from "../browser/pipe.ts";
import type { PageSession, Place } from "../browser/window-browser.ts";
import type { Rect } from "../host.ts";

type State = "normal" | "minimized" | "maximized" | "fullscreen";
export type FrameChange = "moved" | "resized" | "state";

export interface FrameOptions {
  /** The system chooses the position of a window that has none. */
  place: Place;
  minWidth?: number;
  minHeight?: number;
  state: State;
  onChange(change: FrameChange): void;
}

interface Look {
  state: State;
  place: Place;
}

const CATCH_UP_MS = 100;
const CATCH_UP_ATTEMPTS = 8;

export class WindowFrame {
  readonly #options: FrameOptions;
  #state: State;
  /** The position in the normal state. */
  #place: Place;
  /** The state after a minimised window is shown again. */
  #openState: State;
  #session: PageSession | null = null;
  #windowId = 0;
  /** The number of the last change. 0 when the system has carried it out. */
  #wish = 0;
  #lastWish = 0;

  constructor(options: FrameOptions) {
    this.#options = options;
    this.#place = options.place;
    this.#state = options.state;
    this.#openState = options.state;
  }

  get state(): State {
    return this.#state;
  }

  /** The state that people see, or will see when the window is no longer minimised. */
  get openState(): State {
    return this.#state === "minimized" ? this.#openState : this.#state;
  }

  get place(): Place {
    return this.#place;
  }

  get bounds(): Rect {
    const { x = 0, y = 0, width, height } = this.#place;
    return { x, y, width, height };
  }

  async attach(session: PageSession): Promise<void> {
    this.#windowId = (await session.send("Browser.getWindowForTarget")).windowId as number;
    this.#session = session;
    const now = await this.#read();
    // Not awaited, so that the page can load in the meantime.
    if (now) void this.#fulfil(now);
  }

  detach(): void {
    this.#session = null;
  }

  minimize(): void {
    if (this.#state !== "minimized") this.#openState = this.#state;
    void this.#enter("minimized");
  }

  maximize(): void {
    if (this.#state === "minimized") this.#openState = "maximized";
    else void this.#enter("maximized");
  }

  /** Returns a minimised window to its earlier state, and others to the normal one. */
  restore(): void {
    void this.#enter(this.#state === "minimized" ? this.#openState : "normal");
  }

  leaveFullScreen(): Promise<void> {
    return this.#state === "fullscreen" ? this.#enter("normal") : Promise.resolve();
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#place = { ...this.#place, ...bounds };
    void this.#fulfil({ state: this.#state, place: {} as Place });
  }

  /** Reads the window, to notice what people have done. */
  async look(): Promise<void> {
    if (this.#wish) return;
    const now = await this.#read();
    if (!now || this.#wish) return;
    if (now.state !== this.#state) {
      if (now.state === "minimized") this.#openState = this.#state;
      this.#state = now.state;
      this.#options.onChange("state");
    }
    if (now.state !== "normal") return;
    const before = this.#place;
    this.#place = now.place;
    if (before.x !== now.place.x || before.y !== now.place.y) this.#options.onChange("moved");
    if (before.width !== now.place.width || before.height !== now.place.height) this.#onResized();
  }

  #onResized(): void {
    const { minWidth = 0, minHeight = 0, onChange } = this.#options;
    const { width, height } = this.#place;
    if (width < minWidth || height < minHeight) {
      this.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
    onChange("resized");
  }

  #enter(state: State): Promise<void> {
    const before = this.#state;
    this.#state = state;
    return this.#fulfil({ state: before, place: this.#place });
  }

  async #fulfil(known: Look): Promise<void> {
    const wish = ++this.#lastWish;
    this.#wish = wish;
    let now: Look | null = known;
    for (let attempt = 0; now && attempt < CATCH_UP_ATTEMPTS; attempt++) {
      const step = this.#nextStep(now);
      if (step) this.#ask(step);
      else if (attempt > 0) break;
      await new Promise((resolve) => setTimeout(resolve, CATCH_UP_MS));
      if (this.#wish !== wish) return;
      now = await this.#read();
      if (this.#wish !== wish) return;
    }
    // The system may have chosen something else, for example the position of a new window.
    if (now?.state === "normal") this.#place = now.place;
    this.#wish = 0;
  }

  /** The browser only accepts one change at a time, and a new position only in the normal state. */
  #nextStep(now: Look): Params | null {
    if (this.#state === "minimized" && now.state !== "fullscreen")
      return now.state === "minimized" ? null : { windowState: "minimized" };
    if (now.state !== "normal") return now.state === this.#state ? null : { windowState: "normal" };
    const { x, y, width, height } = this.#place;
    const isThere =
      isSame(x, now.place.x) && isSame(y, now.place.y) && width === now.place.width && height === now.place.height;
    if (!isThere) return { left: x, top: y, width, height };
    return this.#state === "normal" ? null : { windowState: this.#state };
  }

  async #read(): Promise<Look | null> {
    const answer = await this.#session?.send("Browser.getWindowBounds", { windowId: this.#windowId }).catch(() => null);
    if (!answer) return null;
    const { left, top, width, height, windowState } = answer.bounds as Record<string, number> & { windowState: State };
    return { state: windowState, place: { x: left, y: top, width: width!, height: height! } };
  }

  #ask(bounds: Params): void {
    // If this is refused, the next reading of the window notices it.
    this.#session?.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds }).catch(() => {});
  }
}

/** If no position was requested, any is right. */
function isSame(wished: number | undefined, now: number | undefined): boolean {
  return wished === undefined || wished === now;
}
