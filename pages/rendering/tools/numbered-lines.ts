// Reads the result of a tool that reads files, with the line numbers of the file.
import { firstPresent, type ToolInput } from "./tool-input.ts";

export interface NumberedText {
  contents: string;
  lineNumberStart: number;
  maxLineNumber: number;
}

const START_KEYS = ["offset", "start_line", "startLine", "line_number", "lineNumber"];

/** Also accepts numbers that are given as text. */
export function getReadStartLine(input: ToolInput): number {
  const value = firstPresent(input, START_KEYS);
  return toLine(typeof value === "string" && value.trim() ? Number(value) : value) ?? 1;
}

/** Only accepts a number. For anything else, the view searches the file for the line. */
export function getEditStartLine(input: ToolInput): number | undefined {
  return toLine(firstPresent(input, START_KEYS));
}

function toLine(value: unknown): number | undefined {
  return Number.isFinite(value) ? Math.max(1, Math.floor(value as number)) : undefined;
}

/** Reads lines that begin with consecutive numbers. Returns null for any other text. */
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
  // Some tools count from the start of the excerpt instead of the file.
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
