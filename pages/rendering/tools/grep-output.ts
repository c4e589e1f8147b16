// Reads the matches of a search in files, and highlights the matching text.
import { FOUND_ALIKE } from "@velmora/shared/utils/tool-results.ts";
import type { TextPiece } from "../marked-text.tsx";

export interface GrepMatch {
  file: string;
  line: number;
  content: string;
}

export interface GrepGroup {
  file: string;
  matches: GrepMatch[];
}

/** The tool's own remark below a list that isn't complete. */
const CUT_REMARK = /\n+\[[^\n]*\blimit reached\b[^\n]*\]\s*$/;

/**
 * Takes off the remarks, which are no entries of the list. `isCut` means that the number of entries is only a lower
 * limit.
 */
export function takeOffRemark(text: string): { list: string; isCut: boolean } {
  const all = text.replace(`\n\n${FOUND_ALIKE}`, "");
  const list = all.replace(CUT_REMARK, "");
  return { list, isCut: list !== all };
}

/** Returns null if no line is a match. */
export function parseGrepOutput(text: string): GrepGroup[] | null {
  const groups = new Map<string, GrepMatch[]>();
  for (const line of text.split("\n")) {
    const [, file, number, content] = /^(.+?):(\d+)[:-](.*)$/s.exec(line) ?? [];
    if (!file) continue;
    const match = { file, line: Number(number), content: content! };
    groups.set(file, [...(groups.get(file) ?? []), match]);
  }
  return groups.size > 0 ? Array.from(groups, ([file, matches]) => ({ file, matches })) : null;
}

const LONGEST_LINE = 1000;

/** Splits the text at the matches of the pattern. Patterns that could take very long aren't searched. */
export function highlightPattern(text: string, pattern: string): TextPiece[] {
  const plain = [{ text, isMatch: false }];
  if (!pattern || text.length > LONGEST_LINE || isSlowPattern(pattern)) return plain;
  let expression: RegExp;
  try {
    expression = new RegExp(pattern, "gi");
  } catch {
    return plain;
  }
  const pieces: TextPiece[] = [];
  let end = 0;
  for (const { 0: match, index } of text.matchAll(expression)) {
    if (!match) continue;
    if (index > end) pieces.push({ text: text.slice(end, index), isMatch: false });
    pieces.push({ text: match, isMatch: true });
    end = index + match.length;
  }
  return end < text.length || pieces.length === 0 ? [...pieces, { text: text.slice(end), isMatch: false }] : pieces;
}

/**
 * Whether the pattern repeats a group that itself contains a repetition or an alternative. Such a pattern can match the
 * same text in too many ways.
 */
function isSlowPattern(pattern: string): boolean {
  // One entry for each open group: whether it can match in several ways.
  const groups = [false];
  const tokens =
    pattern.match(/\\.|\[(?:\\.|[^\]\\])*\]|\(\?(?:[:=!]|<[=!]|<\w+>)|(?:[*+?]|\{\d+(?:,\d*)?\})\??|[\s\S]/gs) ?? [];
  for (const [index, token] of tokens.entries()) {
    const isRepetition = /^(?:[*+?]|\{\d)/.test(token);
    if (token.startsWith("(")) {
      groups.push(false);
    } else if (token === ")" && groups.length > 1) {
      const isOpen = groups.pop()!;
      if (isOpen && /^(?:[*+]|\{\d)/.test(tokens[index + 1] ?? "")) return true;
      groups[groups.length - 1] ||= isOpen;
    } else if (token === "|" || isRepetition) {
      groups[groups.length - 1] = true;
    }
  }
  return false;
}
