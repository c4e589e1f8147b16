// Streams a view into the window that shows it. A hidden view sends no frames.
import type { HostWindow, Rect } from "../host.ts";
import type { FromPicture, PersonInput, ToPicture } from "./picture-messages.ts";
import type { Picture, Pictures } from "./pictures.ts";
import type { TargetSession } from "./target-session.ts";
import type { Viewport } from "./viewport.ts";

const CAST = { format: "jpeg", quality: 90 };
const SCALES = { min: 0.25, max: 5 };

export interface ScreenListeners {
  onInput(input: PersonInput): void;
  onHidden(): void;
}

export class Screen {
  readonly #pictures: Pictures;
  readonly #viewport: Viewport;
  readonly #listeners: ScreenListeners;
  #page: TargetSession | null = null;
  #shown: { picture: Picture; bounds: Rect; scale?: number; isCasting?: boolean } | null = null;
  /** One frame is on its way at a time, and only the newest waits for it: none piles up, and the last is never lost. */
  #isDrawing = false;
  #waiting: string | null = null;

  constructor(pictures: Pictures, viewport: Viewport, listeners: ScreenListeners) {
    this.#pictures = pictures;
    this.#viewport = viewport;
    this.#listeners = listeners;
  }

  get window(): HostWindow | undefined {
    return this.#shown?.picture.window;
  }

  send(message: ToPicture): void {
    this.#shown?.picture.send(message);
  }

  connect(page: TargetSession): void {
    this.#page = page;
    page.on<{ data: string; sessionId: number }>("Page.screencastFrame", ({ data, sessionId }) => {
      page.tell("Page.screencastFrameAck", { sessionId });
      this.#waiting = data;
      this.#draw();
    });
    this.#fit();
  }

  show(window: HostWindow, bounds: Rect): void {
    if (this.window !== window) this.hide();
    const isNew = !this.#shown;
    const picture =
      this.#shown?.picture ??
      this.#pictures.claim(window, { onMessage: (message) => this.#onMessage(message), onLost: () => this.hide() });
    this.#shown = { ...this.#shown, picture, bounds };
    picture.send({ kind: "show", bounds, isNew });
    this.#fit();
  }

  hide(): void {
    const shown = this.#shown;
    if (!shown) return;
    this.#shown = null;
    this.#isDrawing = false;
    this.#waiting = null;
    shown.picture.release();
    this.#page?.tell("Page.stopScreencast");
    this.#listeners.onHidden();
  }

  #onMessage(message: FromPicture): void {
    if (message.kind === "drawn") {
      this.#isDrawing = false;
      this.#draw();
    } else if (message.kind === "scale" && this.#shown) {
      this.#shown.scale = Math.min(Math.max(Number(message.scale) || 1, SCALES.min), SCALES.max);
      this.#fit();
    } else {
      this.#listeners.onInput(message as PersonInput);
    }
  }

  /** The cast begins when the picture has told its density. */
  #fit(): void {
    const page = this.#page;
    const shown = this.#shown;
    if (!page || !shown?.scale) return;
    const { width, height } = shown.bounds;
    // The page may just be closing.
    if (this.#viewport.change({ width, height, scale: shown.scale })) this.#viewport.apply(page).catch(() => {});
    if (!shown.isCasting) page.tell("Page.startScreencast", CAST);
    shown.isCasting = true;
  }

  #draw(): void {
    if (this.#isDrawing || !this.#waiting || !this.#shown?.isCasting) return;
    this.send({ kind: "frame", jpeg: Buffer.from(this.#waiting, "base64"), scale: this.#viewport.scale });
    this.#isDrawing = true;
    this.#waiting = null;
  }
}
