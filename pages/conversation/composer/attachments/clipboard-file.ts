// Long texts from the clipboard become attached files.
import { formatStamp } from "@velmora/shared/utils/time-stamp.ts";

export interface ClipboardFile {
  filename: string;
  mediaType: string;
  /** In bytes. */
  size: number;
}

/** Returns the name or, if it is taken, the name with the first free number before its extension. */
export function uniqueAttachmentName(name: string, taken: readonly string[]): string {
  const dot = name.lastIndexOf(".");
  const [base, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
  let unique = name;
  for (let number = 1; taken.includes(unique); number++) unique = `${base}-${number}${extension}`;
  return unique;
}

export function createClipboardFile(text: string, taken: readonly string[], now = new Date()): ClipboardFile {
  const isMarkdown = MARKDOWN_SIGNS.some((sign) => sign.test(text));
  return {
    filename: uniqueAttachmentName(`clipboard-${formatStamp(now)}.${isMarkdown ? "md" : "txt"}`, taken),
    mediaType: isMarkdown ? "text/markdown" : "text/plain",
    size: new TextEncoder().encode(text).length,
  };
}

const MARKDOWN_SIGNS = [
  /^#{1,6}\s+\S/m,
  /```[\s\S]*?```/,
  /^\|.*\|[ \t]*\n[ \t]*\|[-| :]+\|/m,
  /^---\n[\s\S]*?\n---/,
  /^[ \t]*> .+/m,
  /^[ \t]*[-*+]\s+\S/m,
  /^[ \t]*\d+\.\s+\S/m,
  /\[[^[\]]+\]\([^)]+\)/,
];
