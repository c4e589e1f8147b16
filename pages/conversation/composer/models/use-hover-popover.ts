import { type MouseEvent, useEffect, useRef, useState } from "react";

const CLOSE_DELAY_MS = 150;
/**
 * The popover opens under the pointer, so it is already open when the person clicks to open it. A click within this
 * time doesn't close it.
 */
const OPENING_CLICK_MS = 600;

/**
 * For a popover that opens when the pointer enters its button, and stays open while the pointer is on one of the two.
 * `onDismiss` is called when it is closed by a click on the button or outside, or with Escape.
 */
export function useHoverPopover(onDismiss?: () => void) {
  const [isOpen, setIsOpen] = useState(false);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const openedAt = useRef(0);
  const isPointedAt = useRef(false);
  useEffect(() => () => clearTimeout(closing.current), []);
  const stay = () => clearTimeout(closing.current);
  const change = (open: boolean) => {
    stay();
    setIsOpen(open);
    if (!open) onDismiss?.();
  };
  const leave = () => {
    stay();
    closing.current = setTimeout(() => setIsOpen(false), CLOSE_DELAY_MS);
  };
  return {
    isOpen,
    onOpenChange: change,
    buttonEvents: {
      onPointerEnter: () => {
        stay();
        isPointedAt.current = true;
        if (!isOpen) openedAt.current = performance.now();
        setIsOpen(true);
      },
      onPointerLeave: leave,
      onClick: (event: MouseEvent) => {
        isPointedAt.current = event.detail > 0;
        if (isOpen && performance.now() - openedAt.current < OPENING_CLICK_MS) event.preventDefault();
      },
    },
    contentEvents: {
      onPointerEnter: stay,
      onPointerLeave: leave,
      // If the popover was opened with a key, it gets the focus. If it was opened with the pointer, the text keeps the
      // focus.
      onOpenAutoFocus: (event: Event) => isPointedAt.current && event.preventDefault(),
    },
  };
}
