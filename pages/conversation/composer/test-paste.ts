import type { Page } from "playwright-core";

export interface PastedData {
  text?: string;
  html?: string;
  /** The content is in base64. */
  files?: [name: string, type: string, data: string][];
}

/** Pastes into the element with the focus. */
export function paste(page: Page, data: PastedData): Promise<void> {
  return page.evaluate(({ text, html, files = [] }) => {
    const clipboardData = new DataTransfer();
    if (text) clipboardData.setData("text/plain", text);
    if (html) clipboardData.setData("text/html", html);
    for (const [name, type, content] of files) {
      const bytes = Uint8Array.from(atob(content), (character) => character.charCodeAt(0));
      clipboardData.items.add(new File([bytes], name, { type }));
    }
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  }, data);
}

/** Types into the field with the focus and presses Enter immediately, before the page renders the text. */
export async function typeAndEnter(field: Element, text: string): Promise<void> {
  document.execCommand("insertText", false, text);
  await null;
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
}
