// Counts the lines that a tool call has added and removed, as in its diff.
import { readEdits, readText, shownToolName, type ToolInput } from "./tool-input.ts";

export interface DiffStats {
  additions: number;
  deletions: number;
}

/** Returns undefined if no line has changed. `textBefore` is the text that a new one has replaced. */
export function getDiffStats(toolName: string, input: ToolInput, textBefore = ""): DiffStats | undefined {
  const known = counted.get(input);
  if (known?.textBefore === textBefore) return known.stats;
  const name = shownToolName(toolName);
  const newText = name === "Write" ? readText(input, "content") : undefined;
  const edits = name === "Edit" ? readEdits(input) : newText ? [{ oldText: textBefore, newText }] : [];
  const sum = { additions: 0, deletions: 0 };
  for (const { oldText, newText } of edits) {
    const { additions, deletions } = countChangedLines(linesOf(oldText), linesOf(newText));
    sum.additions += additions;
    sum.deletions += deletions;
  }
  const stats = sum.additions + sum.deletions > 0 ? sum : undefined;
  counted.set(input, { textBefore, stats });
  return stats;
}

/** A row is rendered many times, so the results are cached. */
const counted = new WeakMap<ToolInput, { textBefore: string; stats: DiffStats | undefined }>();

/** If there are more changes, the whole text counts as replaced, because comparing it would take too long. */
const MOST_CHANGES = 2000;

/** The last newline only ends the last line. */
function linesOf(text: string): string[] {
  return text === "" ? [] : text.replace(/\r?\n$/, "").split(/\r?\n/);
}

/**
 * Finds the smallest number of changes between the two texts. For each number of changes, it computes how far each
 * diagonal reaches.
 */
function countChangedLines(before: string[], after: string[]): DiffStats {
  let start = 0;
  while (start < before.length && start < after.length && before[start] === after[start]) start++;
  let end = 0;
  const most = Math.min(before.length, after.length) - start;
  while (end < most && before.at(-1 - end) === after.at(-1 - end)) end++;
  const [old, now] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const goal = old.length - now.length;
  const limit = Math.min(old.length + now.length, MOST_CHANGES);
  const reached = new Int32Array(2 * limit + 3);
  for (let changes = 0; changes <= limit; changes++) {
    for (let diagonal = -changes; diagonal <= changes; diagonal += 2) {
      const at = diagonal + limit + 1;
      const [below, above] = [reached[at - 1]!, reached[at + 1]!];
      let place = diagonal === -changes || (diagonal !== changes && below < above) ? above : below + 1;
      while (place < old.length && place - diagonal < now.length && old[place] === now[place - diagonal]) place++;
      reached[at] = place;
      if (diagonal === goal && place >= old.length) {
        return { additions: (changes - goal) / 2, deletions: (changes + goal) / 2 };
      }
    }
  }
  return { additions: now.length, deletions: old.length };
}
