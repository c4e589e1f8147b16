// Keeps the place of someone without a mouse. A dialog gives the focus back when it closes: most are opened by menus
// and shortcuts, where the kit knows of no trigger. And where a view has gone with its focused button, Tab goes on in
// what took its place. Only a focus that nobody has taken is given back: what closes fades for a moment, in which a quick
// person already types elsewhere.
import { useEffect, useLayoutEffect, useRef } from "react";

export const FLOATING = "[role=dialog], [role=alertdialog], [role=menu], [role=listbox]";

/**
 * The last focused element that is in no dialog or menu. A menu that has opened a dialog is gone when the dialog
 * closes.
 */
let lastInPage: HTMLElement | null = null;
/** The elements around it, from the inside out. */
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

const ROW = "li, [role=treeitem], [data-session-id]";
const FOCUSABLE = "button, a[href], input, [tabindex='0']";
const DELETING_KEYS = ["Enter", " ", "Delete", "Backspace"];
/** Whether the last thing that the person did was one of these keys. */
let mayHaveDeleted = false;

/** When a row was deleted by keys, the focus goes to its neighbour. */
const removals =
  globalThis.MutationObserver &&
  new MutationObserver((records) => {
    const deleted = lastInPage;
    if (!mayHaveDeleted || !deleted || deleted.isConnected) return;
    const removal = records.find(({ removedNodes }) => [...removedNodes].some((node) => node.contains(deleted)));
    if (!removal || !deleted.closest(ROW)) return;
    const neighbours = [removal.nextSibling, removal.previousSibling].filter((node) => node instanceof HTMLElement);
    const row = neighbours.find((node) => node.matches(ROW) || node.querySelector(ROW));
    const place = row?.matches(FOCUSABLE) ? row : row?.querySelector<HTMLElement>(FOCUSABLE);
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
  // The browser now moves the focus on from here.
  box.focus({ preventScroll: true });
});

/**
 * Marks a button that got the focus by a press of the mouse. The browser draws a ring around it when a text field had the
 * focus before, for instance when a menu closes.
 */
const WITHOUT_RING = "data-pressed-focus";
let isPointing = false;
const onPress = ({ target }: Event) => {
  isPointing = true;
  // The button of a menu doesn't get the focus from a press, but a dialog that the menu opens leads back to it.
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

/** Whether something that closes may give the focus back. While it is still there, it may hold the focus itself. */
export function isFocusFree(closing?: Element | null): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || Boolean(closing?.contains(activeElement));
}

/** For menus and popovers, which know their button. Their own handler is called first. */
export function unlessFocusTaken(onCloseAutoFocus?: (event: Event) => void): (event: Event) => void {
  return (event) => {
    onCloseAutoFocus?.(event);
    if (!isFocusFree()) event.preventDefault();
  };
}

/** The dialog's own handlers are called first. */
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
 * Gives the focus back when something closes that is no dialog. What takes the focus inside it must do so in an effect.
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
