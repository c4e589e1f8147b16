// A notice often refers to the control that was clicked, and would cover it. Therefore it is moved up to a place where
// it covers no controls.
import { useEffect, useEffectEvent, useState } from "react";
import { useSonner } from "sonner";
import { useWindowEvent } from "../ui/window-event.ts";

type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom">;

const CONTROLS = "button, input, select, textarea, [contenteditable=true]";
const STEP = 8;

/**
 * Returns how far a notice has to move up so that it covers none of these boxes, or undefined if there is no such place
 * in the lower half of the window.
 */
export function findClearLift(notice: Box, needed: readonly Box[], windowHeight: number): number | undefined {
  const covers = (lift: number) =>
    needed.some(
      ({ left, right, top, bottom }) =>
        left < notice.right && right > notice.left && top < notice.bottom - lift && bottom > notice.top - lift,
    );
  for (let lift = 0; notice.top - lift > windowHeight / 2; lift += STEP) if (!covers(lift)) return lift;
  return undefined;
}

/**
 * Returns how far notices are moved up, in pixels. This is calculated for each new notice. If there is no free place,
 * it doesn't cover the control that was clicked.
 */
export function useNoticeLift(): number {
  const newest = useSonner().toasts[0]?.id;
  const [lift, setLift] = useState(0);
  const place = useEffectEvent(() => {
    const list = document.querySelector("[data-sonner-toaster]");
    const notice = list?.querySelector<HTMLElement>("[data-sonner-toast][data-front=true]");
    if (!list || !notice) return setLift(0);
    const { left, right, bottom: lifted } = list.getBoundingClientRect();
    const bottom = lifted + lift;
    const box = { left, right, bottom, top: bottom - notice.offsetHeight };
    // Controls behind an open dialog can't be used, so they may be covered.
    const isNeeded = (control: Element) =>
      !list.contains(control) &&
      !control.closest("[aria-hidden=true], [inert]") &&
      control.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    const controls = [...document.querySelectorAll(CONTROLS)].filter(isNeeded);
    const pressed = controls.filter((control) => control === document.activeElement);
    const ways = [controls, pressed].map((needed) =>
      findClearLift(
        box,
        needed.map((control) => control.getBoundingClientRect()),
        innerHeight,
      ),
    );
    setLift(ways.find((way) => way !== undefined) ?? 0);
  });
  useWindowEvent("resize", place);
  useEffect(() => {
    // The notice is only rendered after this hook has run, so its size is measured in the next frame.
    const frame = newest === undefined ? undefined : requestAnimationFrame(place);
    return () => cancelAnimationFrame(frame ?? 0);
  }, [newest]);
  return lift;
}
