// A layer that stays usable while a dialog or a menu is open, and whose use leaves them open.
import { DismissableLayer } from "radix-ui/internal";
import { type ComponentProps, useEffect, useRef } from "react";
import { createPortal } from "react-dom";

/** What is to be pressed in it needs `pointer-events: auto`, since a dialog turns them off for the body. */
export function OverDialogs(props: ComponentProps<"div">) {
  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const ended = new AbortController();
    // A dialog listens on the document, to take the focus back and to stop scrolling. React has heard the event by then.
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
