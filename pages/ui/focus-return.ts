// Gives the focus back when a dialog closes. Most dialogs are opened by menus and shortcuts, where the kit knows of no
// trigger, and would leave someone without a mouse at the top of the page.
import { useRef } from "react";

const FLOATING = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";

/** The place in the page itself: a menu that opened the dialog is gone by the time that this closes. */
let lastInPage: HTMLElement | null = null;
globalThis.document?.addEventListener("focusin", ({ target }) => {
  if (target instanceof HTMLElement && !target.closest(FLOATING)) lastInPage = target;
});

interface FocusHandlers {
  onOpenAutoFocus?: (event: Event) => void;
  onCloseAutoFocus?: (event: Event) => void;
}

/** Takes the handlers of the dialog's own user, who goes first. */
export function useFocusReturn({ onOpenAutoFocus, onCloseAutoFocus }: FocusHandlers): Required<FocusHandlers> {
  const opener = useRef<Element | null>(null);
  return {
    onOpenAutoFocus(event) {
      opener.current = document.activeElement;
      onOpenAutoFocus?.(event);
    },
    onCloseAutoFocus(event) {
      onCloseAutoFocus?.(event);
      if (event.defaultPrevented) return;
      event.preventDefault();
      const isThere = (place: Element | null) => place?.isConnected && place !== document.body;
      const place = [opener.current, lastInPage].find(isThere);
      if (place instanceof HTMLElement) place.focus();
    },
  };
}
