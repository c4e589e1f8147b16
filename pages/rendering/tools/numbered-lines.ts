// The excerpt that reading a file gave, with the line numbers of the file itself.
import { firstPresent, type ToolInput } from "./tool-input.ts";

export interface NumberedText {
  contents: string;
  lineNumberStart: number;
  maxLineNumber: number;
}

const START_KEYS = ["offset", "start_line", "startLine", "line_number", "lineNumber"];

/** A text counts when it reads as a number. */
export function getReadStartLine(input: ToolInput): number {
  const value = firstPresent(input, START_KEYS);
  return toLine(typeof value === "string" && value.trim() ? Number(value) : value) ?? 1;
}

/** Only what was given as a number: anything else makes the view look for the place itself. */
export function getEditStartLine(input: ToolInput): number | undefined {
  return toLine(firstPresent(input, START_KEYS));
}

function toLine(value: unknown): number | undefined {
  return Number.isFinite(value) ? Math.max(1, Math.floor(value as number)) : undefined;
}

/** Lines that all begin with their number, one after the other. Null for any other text. */
export function parseNumberedReadOutput(text: string, startLine: number): NumberedText | null {
  const lines = text.split("\n");
  const endsInNewline = lines.length > 1 && lines.at(-1) === "";
  if (endsInNewline) lines.pop();
  const contents: string[] = [];
  let first: number | undefined;
  for (const [index, line] of lines.entries()) {
    const match = /^\s*(\d+)(?:\t|→ ?|\s+)(.*)$/s.exec(line);
    const number = Number(match?.[1]);
    first ??= number;
    if (!match || !Number.isSafeInteger(number) || number < 1 || number !== first + index) return null;
    contents.push(match[2]!);
  }
  // Some tools count the excerpt instead of the file.
  const raise = first === 1 && startLine > 1 ? startLine - 1 : 0;
  return {
    contents: [...contents, ...(endsInNewline ? [""] : [])].join("\n"),
    lineNumberStart: first! + raise,
    maxLineNumber: first! + lines.length - 1 + raise,
  };
}

export function buildReadViewContent(text: string, startLine: number): NumberedText {
  return (
    parseNumberedReadOutput(text, startLine) ?? {
      contents: text,
      lineNumberStart: startLine,
      maxLineNumber: startLine + text.split("\n").length - 1,
    }
  );
}
