// The size and density at which a view's page is drawn. Both follow the place where it is shown, so that the picture is sharp
// on every display and at every zoom, without a new start of the browser.
import type { Params } from "../browser/pipe.ts";
import type { TargetSession } from "./target-session.ts";

export interface ViewSize {
  width: number;
  height: number;
  /** Pixels of the display for one of the page. */
  scale: number;
}

export class Viewport {
  #size: ViewSize = { width: 1280, height: 800, scale: 1 };

  get scale(): number {
    return this.#size.scale;
  }

  /** False when it is that already. */
  change(size: ViewSize): boolean {
    const { width, height, scale } = this.#size;
    this.#size = size;
    return width !== size.width || height !== size.height || scale !== size.scale;
  }

  /** The density alone would leave the frames as they are: the page is enlarged, into a view that is as much larger. */
  apply(page: TargetSession): Promise<unknown> {
    const { width, height, scale } = this.#size;
    const metrics = { width, height, scale, deviceScaleFactor: scale, mobile: false, dontSetVisibleSize: true };
    return Promise.all([
      page.send("Emulation.setDeviceMetricsOverride", metrics),
      page.send("Emulation.setVisibleSize", { width: Math.round(width * scale), height: Math.round(height * scale) }),
    ]);
  }

  /** A pointer event in the page's pixels, for the enlarged view. */
  aim(event: Params): Params {
    return { ...event, x: Number(event.x) * this.scale, y: Number(event.y) * this.scale };
  }
}
