// Manages the focus for people who don't use a mouse. When a dialog closes, the focus returns to where it was before.
// Radix doesn't know this element, because most dialogs are opened with menus and shortcuts. When a view is removed
// together with its focused button, Tab continues in the view that replaced it. The focus is only restored if nothing
// else has it, because a closing dialog fades out for a moment, and the person may already be typing elsewhere.
import { useEffect, useLayoutEffect, useRef } from "react";

export const FLOATING = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";

/**
 * The last focused element outside of dialogs and menus. A menu that has opened a dialog no longer exists when the
 * dialog closes.
 */
let lastInPage: HTMLElement | null = null;
/** The elements that contain it, starting with the innermost. */
let boxes: HTMLElement[] = [];
const notePlace = (target: EventTarget | null) => {
  if (!(target instanceof HTMLElement) || target.closest(FLOATING)) return;
  lastInPage = target;
  boxes = [];
  removals?.disconnect();
  for (let box = target.parentElement; box; box = box.parentElement) {
    boxes.push(box);
    removals?.observe(box, { childList: true });
  }
};

const ROW = "li, article, [role=treeitem], [data-session-id]";
const FOCUSABLE = "button, a[href], input, [tabindex='0']";
const DELETING_KEYS = ["Enter", " ", "Delete", "Backspace"];
/** Whether the last action of the person was pressing one of these keys. */
let mayHaveDeleted = false;

/** After a row was deleted with the keyboard, its neighbour gets the focus. */
const removals =
  globalThis.MutationObserver &&
  new MutationObserver((records) => {
    const deleted = lastInPage;
    if (!mayHaveDeleted || !deleted || deleted.isConnected) return;
    const removal = records.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(deleted)));
    if (!removal || !deleted.closest(ROW)) return;
    const neighbours = [removal.nextSibling, removal.previousSibling].filter((node) => node instanceof HTMLElement);
    const row = neighbours.find((node) => node.matches(ROW) || node.querySelector(ROW));
    const places = row
      ? [row, ...row.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((one) => one.matches(FOCUSABLE))
      : [];
    // The same button, if it has the same name. Another one could do something that nobody expects.
    const place = places.find(({ ariaLabel }) => ariaLabel && ariaLabel === deleted.ariaLabel) ?? places[0];
    if (!place) return;
    notePlace(place);
    if (isFocusFree()) place.focus();
  });
for (const event of ["pointerdown", "wheel", "keydown"]) {
  const note = (input: Event) => {
    mayHaveDeleted = input instanceof KeyboardEvent && DELETING_KEYS.includes(input.key);
  };
  globalThis.document?.addEventListener(event, note, { capture: true, passive: true });
}
globalThis.document?.addEventListener("focusin", ({ target }) => notePlace(target));

globalThis.document?.addEventListener("keydown", ({ key }) => {
  if (key !== "Tab" || document.activeElement !== document.body || !lastInPage || lastInPage.isConnected) return;
  const box = boxes.find(({ isConnected }) => isConnected);
  if (!box || box.hasAttribute("tabindex")) return box?.focus();
  box.tabIndex = -1;
  box.addEventListener("blur", () => box.removeAttribute("tabindex"), { once: true });
  // After this handler, the browser moves the focus to the next element inside the box.
  box.focus({ preventScroll: true });
});

/**
 * Marks a button that was focused with the mouse. Otherwise the browser would show a focus ring if a text field had the
 * focus before, for example when a menu closes.
 */
const WITHOUT_RING = "data-pressed-focus";
let isPointing = false;
const onPress = ({ target }: Event) => {
  isPointing = true;
  // Clicking the button of a menu doesn't focus it, but the focus returns to it after a dialog that was opened from the
  // menu.
  if (target instanceof Element) notePlace(target.closest("[aria-haspopup=menu]"));
};
globalThis.document?.addEventListener("pointerdown", onPress, true);
globalThis.document?.addEventListener(
  "keydown",
  () => {
    isPointing = false;
    document.activeElement?.removeAttribute(WITHOUT_RING);
  },
  true,
);
globalThis.document?.addEventListener("focusin", ({ target }) => {
  if (target instanceof HTMLButtonElement) target.toggleAttribute(WITHOUT_RING, isPointing);
});

interface FocusHandlers {
  onOpenAutoFocus?: (event: Event) => void;
  onCloseAutoFocus?: (event: Event) => void;
}

/** Whether a closing element may restore the focus. It may still contain the focus itself. */
export function isFocusFree(closing?: Element | null): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || Boolean(closing?.contains(activeElement));
}

const FOCUS_DELAY_MS = 100;
const HAS_THE_FOCUS =
  "input, textarea, [contenteditable=true], [role=dialog], [role=alertdialog], [role=menu], [data-radix-popper-content-wrapper]";

/**
 * For a view that has just opened. Does nothing if the person is typing elsewhere or a dialog or menu is open. Returns a
 * function that cancels it.
 */
export function takeFocusSoon(focus: () => void): () => void {
  const timer = setTimeout(() => {
    if (!document.activeElement?.closest(HAS_THE_FOCUS)) focus();
  }, FOCUS_DELAY_MS);
  return () => clearTimeout(timer);
}

/** For menus and popovers, which know their button. Calls the given handler first. */
export function unlessFocusTaken(onCloseAutoFocus?: (event: Event) => void): (event: Event) => void {
  return (event) => {
    onCloseAutoFocus?.(event);
    if (!isFocusFree()) event.preventDefault();
  };
}

/** Calls the given handlers first. */
export function useFocusReturn({ onOpenAutoFocus, onCloseAutoFocus }: FocusHandlers) {
  const opener = useRef<Element | null>(null);
  return {
    onOpenAutoFocus(event: Event) {
      opener.current = document.activeElement;
      onOpenAutoFocus?.(event);
    },
    onCloseAutoFocus(event: Event, closing?: Element | null) {
      onCloseAutoFocus?.(event);
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (!isFocusFree(closing)) return;
      const isThere = (place: Element | null) => place?.isConnected && place !== document.body;
      const place = [opener.current, lastInPage].find(isThere);
      if (place instanceof HTMLElement) place.focus();
    },
  };
}

/**
 * Restores the focus when something closes that isn't a dialog. Elements inside it must take the focus in an effect.
 */
export function useFocusBack(isOpen: boolean): void {
  const opener = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (isOpen) opener.current = document.activeElement;
  }, [isOpen]);
  useEffect(() => {
    if (!isOpen) return;
    return () => {
      if (isFocusFree() && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
    };
  }, [isOpen]);
}
