// A layer that can be used while a dialog or a menu is open, without closing it.
import { DismissableLayer } from "radix-ui/internal";
import { type ComponentProps, useEffect, useRef } from "react";
import { createPortal } from "react-dom";

/** Its buttons need `pointer-events: auto`, because an open dialog disables pointer events for the whole body. */
export function OverDialogs(props: ComponentProps<"div">) {
  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const ended = new AbortController();
    // Stops events before they reach the document, where dialogs listen to restore the focus and to prevent scrolling.
    // React has already handled them.
    const keepFromDialogs = (event: Event) => {
      const place = event.type === "focusout" ? (event as FocusEvent).relatedTarget : event.target;
      if (place instanceof Node && layer.current?.contains(place)) event.stopPropagation();
    };
    for (const type of ["focusin", "focusout", "wheel", "touchmove"]) {
      document.documentElement.addEventListener(type, keepFromDialogs, { passive: true, signal: ended.signal });
    }
    return () => ended.abort();
  }, []);
  return createPortal(<DismissableLayer.Branch ref={layer} data-radix-aria-hidden-exclude {...props} />, document.body);
}
