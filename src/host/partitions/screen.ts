// Sends a view's picture to the window that shows it. Hidden views send nothing.
import type { HostWindow, Rect } from "../host.ts";
import type { FromPicture, PersonInput, ToPicture } from "./picture-messages.ts";
import type { Picture, Pictures } from "./pictures.ts";
import type { TargetSession } from "./target-session.ts";
import type { Viewport } from "./viewport.ts";

const CAST = { format: "jpeg", quality: 90 };
const SCALES = { min: 0.25, max: 5 };
/**
 * A page without changes sends only one frame for each size. On a busy machine the browser may drop this frame, or send
 * another one with a wrong size after it.
 */
const FRAME_PATIENCE_MS = 1500;
const FRAME_ATTEMPTS = 5;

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
  /** True while a frame is being drawn. Only the latest one waits for it, so that the last is never lost. */
  #isDrawing = false;
  #waiting: string | null = null;
  /** Set while the size of the last frame is different from that of its place. */
  #lateFrame: NodeJS.Timeout | null = null;
  #attempts = 0;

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
    this.#forgetLateFrame();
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
      if (this.#isInSize(message)) this.#forgetLateFrame();
      else if (!this.#lateFrame) this.#expectFrame();
      this.#draw();
    } else if (message.kind === "scale" && this.#shown) {
      this.#shown.scale = Math.min(Math.max(Number(message.scale) || 1, SCALES.min), SCALES.max);
      this.#fit();
    } else {
      this.#listeners.onInput(message as PersonInput);
    }
  }

  /** Starts sending when the display's density is known. */
  #fit(): void {
    const page = this.#page;
    const shown = this.#shown;
    if (!page || !shown?.scale) return;
    const { width, height } = shown.bounds;
    const hasChanged = this.#viewport.change({ width, height, scale: shown.scale });
    if (shown.isCasting && !hasChanged) return;
    const applying = hasChanged && this.#viewport.apply(page);
    if (!shown.isCasting) page.tell("Page.startScreencast", CAST);
    shown.isCasting = true;
    // Fails if the page is just being closed.
    Promise.resolve(applying).then(
      () => {
        this.#forgetLateFrame();
        this.#expectFrame();
      },
      () => {},
    );
  }

  /** Starts again until a frame has the right size. */
  #expectFrame(): void {
    const page = this.#page;
    if (!this.#shown || !page || this.#attempts === FRAME_ATTEMPTS) return;
    this.#lateFrame = setTimeout(() => {
      this.#attempts++;
      this.#viewport.apply(page).catch(() => {});
      page.tell("Page.stopScreencast");
      page.tell("Page.startScreencast", CAST);
      this.#expectFrame();
    }, FRAME_PATIENCE_MS).unref();
  }

  #forgetLateFrame(): void {
    if (this.#lateFrame) clearTimeout(this.#lateFrame);
    this.#lateFrame = null;
    this.#attempts = 0;
  }

  #isInSize({ width, height }: { width: number; height: number }): boolean {
    if (!this.#shown) return false;
    const { bounds, scale = 1 } = this.#shown;
    return Math.abs(width - bounds.width * scale) <= 1 && Math.abs(height - bounds.height * scale) <= 1;
  }

  #draw(): void {
    if (this.#isDrawing || !this.#waiting || !this.#shown?.isCasting) return;
    this.send({ kind: "frame", jpeg: Buffer.from(this.#waiting, "base64"), scale: this.#viewport.scale });
    this.#isDrawing = true;
    this.#waiting = null;
  }
}
