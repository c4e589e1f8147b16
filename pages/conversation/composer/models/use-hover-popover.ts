import { type MouseEvent, useEffect, useRef, useState } from "react";

const CLOSE_DELAY_MS = 150;
/** Someone who wants to open the popover by a click finds it open already. A click this soon doesn't close it. */
const OPENING_CLICK_MS = 600;

/**
 * A popover that opens under the pointer and stays while the pointer is on it or its button. `onDismiss` is called when
 * it is closed on purpose: by a click on the button or outside, or by Escape.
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
      // Whoever opens it by a key goes on in it; under the pointer it must not take the focus from the text.
      onOpenAutoFocus: (event: Event) => isPointedAt.current && event.preventDefault(),
    },
  };
}
