// Functions that read single elements of a page for the guide.
import type { Reply } from "./evaluation.ts";
import { LAYER } from "./targets.ts";

/** While a menu or a dialog is open, all else has this mark. It is hidden from screen readers then, but still visible. */
const BEHIND = "[data-aria-hidden]";

export const isBehindMenu = (element: Element) => element.closest(BEHIND) !== null;

export function isElementVisible(element: Element): boolean {
  return (
    element.getClientRects().length > 0 &&
    getComputedStyle(element).visibility !== "hidden" &&
    !element.closest(`[hidden], [aria-hidden="true"]:not(${BEHIND})`)
  );
}

/** Finds the visible elements in the order of the document, except those of the guide. */
export function findVisible(selector: string): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => !isInLayer(element) && isElementVisible(element),
  );
}

export const isInLayer = (element: Element) => element.closest(LAYER) !== null;
export const isDisabled = (element: Element) => element.matches(':disabled, [aria-disabled="true"]');

export function isFormField(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

export function hasTextOrValue(element: Element): boolean {
  return (isFormField(element) ? element.value : (element.textContent ?? "")).trim() !== "";
}

export function isEditableElement(element: HTMLElement): boolean {
  return isFormField(element) ? !element.disabled && !element.readOnly : element.isContentEditable;
}

/** Rows that have been seen with text. They keep it, so it doesn't have to be read again. */
const rowsWithText = new WeakSet<Element>();

export const findLastMessage = (root: Element) => [...root.querySelectorAll("[data-message-role]")].at(-1);

export function readReplies(root: Element): Reply[] {
  // A run that continues after a pause continues the last answer.
  const continued = root.matches('[data-companion-running="true"]') && findLastMessage(root);
  return [...root.querySelectorAll<HTMLElement>('[data-message-role="assistant"]')].flatMap((row) => {
    const isEmptyRow = row.hasAttribute("data-empty-row");
    if (!isEmptyRow && !rowsWithText.has(row)) {
      if (!hasTextOrValue(row)) return [];
      rowsWithText.add(row);
    }
    const isLive = row === continued || row.hasAttribute("data-agent-live");
    return { id: row.dataset.messageId ?? row.textContent, isEmptyRow, isLive };
  });
}

export function collectAssistantMessageIds(root: Element): Set<string> {
  return new Set(readReplies(root).map(({ id }) => id));
}
