// What the composer takes from the clipboard, and what it puts there.
import type { Editor } from "@tiptap/core";
import { Fragment, Slice } from "@tiptap/pm/model";
import { htmlToMarkdown } from "../../../rendering/html-to-markdown.ts";

export interface PasteRules {
  isFormatted: boolean;
  onPasteFiles?: (files: File[]) => void;
  onPasteLongText?: (text: string) => void;
  /** From this many characters on, a text is no longer inserted but handed over. */
  longTextPasteThreshold?: number;
}

/** True when nothing is left for the editor to do. */
export function handlePaste(editor: Editor, clipboard: DataTransfer | null, rules: PasteRules): boolean {
  const { isFormatted, onPasteFiles, onPasteLongText, longTextPasteThreshold = 0 } = rules;
  const files = Array.from(clipboard?.files ?? []);
  if (files.length > 0 && onPasteFiles) {
    onPasteFiles(files);
    return true;
  }
  const text = clipboard?.getData("text/plain") ?? "";
  const converted = isFormatted ? toMarkdown(clipboard?.getData("text/html") ?? "") || text : text;
  const isLong = longTextPasteThreshold > 0 && Math.max(text.length, converted.length) >= longTextPasteThreshold;
  if (isLong && onPasteLongText) {
    onPasteLongText(converted);
    return true;
  }
  if (isFormatted) return false;
  insertPlainText(editor, text);
  return true;
}

function toMarkdown(html: string): string {
  return htmlToMarkdown(html.replace(/<div\b/gi, "<p").replace(/<\/div\s*>/gi, "</p>"));
}

/** Every line break is kept as it is, so that the message says just what was copied. */
export function insertPlainText({ view, schema }: Editor, text: string): void {
  const lines = text.replace(/\r\n?/g, "\n").split("\n");
  const nodes = lines.flatMap((line, index) => [
    ...(index > 0 ? [schema.nodes.hardBreak!.create()] : []),
    ...(line ? [schema.text(line)] : []),
  ]);
  const change = view.state.tr.replaceSelection(new Slice(Fragment.from(nodes), 0, 0)).scrollIntoView();
  view.dispatch(change.setMeta("paste", true).setMeta("uiEvent", "paste"));
}

/** Chips are copied as the tokens that stand for them. */
export function handleCopy(event: ClipboardEvent, isFormatted: boolean): boolean {
  const selection = document.getSelection();
  if (!event.clipboardData || !selection || selection.isCollapsed || selection.rangeCount === 0) return false;
  const copied = document.createElement("div");
  copied.append(selection.getRangeAt(0).cloneContents());
  const text = htmlToMarkdown(copied.innerHTML, { skipMarkdownEscape: !isFormatted }) || selection.toString();
  event.preventDefault();
  event.clipboardData.setData("text/plain", text);
  event.clipboardData.setData("text/html", "");
  return true;
}
