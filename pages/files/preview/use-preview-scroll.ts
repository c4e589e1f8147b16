// Keeps the place at which a file is read, and goes back to it when the file is shown again, or has been written anew.
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import type { PreviewContentEntry } from "../preview-contents.ts";
import { getPreviewScroll, type ScrollOffsets, storePreviewScroll } from "../preview-editors.ts";
import { resolvePreviewCacheKey } from "../preview-paths.ts";
import type { PreviewedFile } from "./load-preview.ts";

const STEADY_FRAMES = 3;
/**
 * How many frames to wait for the content to become high enough. A viewer that is still loading has a steady height,
 * too.
 */
const PATIENT_FRAMES = 180;

/** `shown` is undefined while the file loads, and while an editor keeps its own position. */
export function usePreviewScroll(
  body: RefObject<HTMLElement | null>,
  file: PreviewedFile,
  shown: PreviewContentEntry | undefined,
) {
  const variant = `${resolvePreviewCacheKey(file)}:${file.readOnly ? "readonly" : "editable"}`;
  const key = [file.sessionId, file.filePath, variant] as const;
  const isRestoring = useRef(false);
  const record = (offsets?: ScrollOffsets) => storePreviewScroll(...key, offsets);
  const recordNow = useEffectEvent(record);
  const recorded = useEffectEvent(() => getPreviewScroll(...key));

  // A layout effect, to run before the browser's scroll event for a text that has just become shorter.
  useLayoutEffect(() => {
    const frame = body.current;
    if (!shown || !frame) return;
    const following = new AbortController();
    const options = { signal: following.signal, capture: true, passive: true };
    const place = recorded();
    let request = 0;
    let [height, steady, waited] = [-1, 0, 0];
    const restore = () => {
      const scroller = scrollerIn(frame);
      if (!place || !isRestoring.current) return;
      steady = scroller.scrollHeight === height ? steady + 1 : 0;
      height = scroller.scrollHeight;
      const canReach = height - scroller.clientHeight >= Math.floor(place.top) || ++waited > PATIENT_FRAMES;
      isRestoring.current = steady < STEADY_FRAMES || !canReach;
      if (isRestoring.current) request = requestAnimationFrame(restore);
      else scroller.scrollTo(place);
    };
    isRestoring.current = place !== undefined;
    restore();
    // If the person scrolls or clicks meanwhile, the old position is not restored.
    for (const type of ["wheel", "pointerdown", "keydown"])
      frame.addEventListener(type, () => (isRestoring.current = false), options);
    // The browser sends one scroll event per frame, so this needs no limit of its own.
    frame.addEventListener("scroll", () => isRestoring.current || recordNow(offsetsOf(scrollerIn(frame))), options);
    return () => {
      following.abort();
      cancelAnimationFrame(request);
    };
  }, [body, shown]);

  return { record, current: () => (body.current ? offsetsOf(scrollerIn(body.current)) : { top: 0, left: 0 }) };
}

export function offsetsOf({ scrollTop, scrollLeft }: Element): ScrollOffsets {
  return { top: scrollTop, left: scrollLeft };
}

/** Some views scroll by themselves. */
function scrollerIn(body: HTMLElement): Element {
  return body.querySelector(":scope > .code-viewer, :scope > * > [data-scroller]") ?? body;
}
