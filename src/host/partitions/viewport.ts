// The size and density of a view's page. Both are adapted to the place where it is shown, so that the picture is sharp
// on all displays and at every zoom.
import type { Params } from "../browser/pipe.ts";
import type { TargetSession } from "./target-session.ts";

export interface ViewSize {
  width: number;
  height: number;
  /** How many pixels of the display there are for each of the page. */
  scale: number;
}

export class Viewport {
  #size: ViewSize = { width: 1280, height: 800, scale: 1 };

  get scale(): number {
    return this.#size.scale;
  }

  /** Returns false if nothing has changed. */
  change(size: ViewSize): boolean {
    const { width, height, scale } = this.#size;
    this.#size = size;
    return width !== size.width || height !== size.height || scale !== size.scale;
  }

  /** Changing the density alone has no effect on the frames. So the page is enlarged, and its view as well. */
  apply(page: TargetSession): Promise<unknown> {
    const { width, height, scale } = this.#size;
    const metrics = { width, height, scale, deviceScaleFactor: scale, mobile: false, dontSetVisibleSize: true };
    return Promise.all([
      page.send("Emulation.setDeviceMetricsOverride", metrics),
      page.send("Emulation.setVisibleSize", { width: Math.round(width * scale), height: Math.round(height * scale) }),
    ]);
  }

  /** Converts a pointer event to positions in the enlarged view. */
  aim(event: Params): Params {
    return { ...event, x: Number(event.x) * this.scale, y: Number(event.y) * this.scale };
  }
}
