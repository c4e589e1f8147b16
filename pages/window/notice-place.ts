// A notice often speaks of the very control that was pressed, and would appear over it: it moves up to where it covers
// none.
import { useEffect, useEffectEvent, useState } from "react";
import { useSonner } from "sonner";
import { useWindowEvent } from "../ui/window-event.ts";

type Box = Pick<DOMRect, "left" | "right" | "top" | "bottom">;

const CONTROLS = "button, input, select, textarea, [contenteditable=true]";
const STEP = 8;

/**
 * How far a notice has to move up to cover none of these boxes. Undefined if there is no such place in the lower half
 * of the window.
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
 * How far to lift the notices, in pixels; computed for each new notice. On a page full of controls, at least the one
 * that was pressed stays uncovered.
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
    // What an open dialog has put out of reach isn't needed now.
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
    // The notice is drawn only after this hook has run, so its box is measured in the next frame.
    const frame = newest === undefined ? undefined : requestAnimationFrame(place);
    return () => cancelAnimationFrame(frame ?? 0);
  }, [newest]);
  return lift;
}
