// Stores the scroll position of a file, and restores it when the file is shown or loaded again.
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from "react";
import type { PreviewContentEntry } from "../preview-contents.ts";
import { getPreviewScroll, type ScrollOffsets, storePreviewScroll } from "../preview-editors.ts";
import { resolvePreviewCacheKey } from "../preview-paths.ts";
import type { PreviewedFile } from "./load-preview.ts";

const STEADY_FRAMES = 3;
/**
 * The number of frames to wait until the content is high enough. The height can't be used to detect this, because it is
 * also constant while a viewer is loading.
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

  // A layout effect, because it has to run before the browser sends a scroll event for a text that has become shorter.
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
    // If the person scrolls or clicks in the meantime, the old position isn't restored.
    for (const type of ["wheel", "pointerdown", "keydown"])
      frame.addEventListener(type, () => (isRestoring.current = false), options);
    // The browser sends at most one scroll event per frame, so this doesn't need to be throttled.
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

/** Some views have their own scroll container. */
function scrollerIn(body: HTMLElement): Element {
  return body.querySelector(":scope > .code-viewer, :scope > * > [data-scroller]") ?? body;
}
