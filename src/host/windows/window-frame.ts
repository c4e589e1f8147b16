// Place and state of a browser window on the screen. What is asked for holds at once; the browser follows, and is looked at
// for what the person does.
import type { Params } from "../browser/pipe.ts";
import type { PageSession } from "../browser/window-browser.ts";
import type { Rect } from "../host.ts";

/** The system chooses the position of a window that has none yet. */
export interface Bounds {
  x: number | undefined;
  y: number | undefined;
  width: number;
  height: number;
}

export type State = "normal" | "minimized" | "maximized" | "fullscreen";
export type FrameChange = "moved" | "resized" | "state";

export interface FrameOptions {
  bounds: Bounds;
  minWidth?: number;
  minHeight?: number;
  state: State;
  onChange(change: FrameChange): void;
}

export class WindowFrame {
  readonly #options: FrameOptions;
  state: State;
  /** In the normal state. */
  #bounds: Bounds;
  /** Where a minimized window returns to. */
  #openState: State;
  #session: PageSession | null = null;
  #windowId = 0;
  /** Counts what was asked for, so that an answer from before is not taken for the person's doing. */
  #changes = 0;

  constructor(options: FrameOptions) {
    this.#options = options;
    this.#bounds = options.bounds;
    this.state = options.state;
    this.#openState = options.state === "minimized" ? "normal" : options.state;
  }

  get bounds(): Rect {
    const { x = 0, y = 0, width, height } = this.#bounds;
    return { x, y, width, height };
  }

  /** Where the browser should open the window. */
  get place(): Bounds {
    return this.#bounds;
  }

  async attach(session: PageSession): Promise<void> {
    this.#session = session;
    this.#windowId = (await session.send("Browser.getWindowForTarget")).windowId as number;
    this.#place();
    if (this.state !== "normal") this.#ask({ windowState: this.state });
  }

  detach(): void {
    this.#session = null;
  }

  minimize(): void {
    if (this.state !== "minimized") this.#openState = this.state;
    this.#enter("minimized");
  }

  maximize(): void {
    if (this.state !== "normal") this.restore();
    this.#enter("maximized");
  }

  /** Back from minimized to what it was before, else to the normal state. */
  restore(): void {
    const target = this.state === "minimized" ? this.#openState : "normal";
    this.#enter("normal");
    // Its place may have changed meanwhile, which a browser takes in the normal state only.
    this.#place();
    if (target !== "normal") this.#enter(target);
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#bounds = { ...this.#bounds, ...bounds };
    if (this.state === "normal") this.#place();
  }

  async look(): Promise<void> {
    const changes = this.#changes;
    const answer = await this.#session?.send("Browser.getWindowBounds", { windowId: this.#windowId }).catch(() => null);
    if (!answer || changes !== this.#changes) return;
    const {
      left: x,
      top: y,
      width,
      height,
      windowState,
    } = answer.bounds as Record<string, number> & { windowState: State };
    if (windowState !== this.state) {
      if (windowState === "minimized") this.#openState = this.state;
      this.state = windowState;
      this.#options.onChange("state");
    }
    if (windowState !== "normal") return;
    const before = this.#bounds;
    this.#bounds = { x: x!, y: y!, width: width!, height: height! };
    if (before.x !== x || before.y !== y) this.#options.onChange("moved");
    if (before.width !== width || before.height !== height) this.#keepMinimum();
  }

  #keepMinimum(): void {
    const { minWidth = 0, minHeight = 0, onChange } = this.#options;
    const { width, height } = this.#bounds;
    if (width < minWidth || height < minHeight) {
      this.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
    }
    onChange("resized");
  }

  #place(): void {
    const { x, y, width, height } = this.#bounds;
    this.#ask({ left: x, top: y, width, height });
  }

  #enter(state: State): void {
    this.state = state;
    this.#ask({ windowState: state });
  }

  #ask(bounds: Params): void {
    this.#changes++;
    // Refused when the person has changed the window at the same moment; the next look shows what came of it.
    this.#session?.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds }).catch(() => {});
  }
}
