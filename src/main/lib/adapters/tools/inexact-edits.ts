// Models write straight quotes for “ ”, or leave out blanks at the end of a line. The agent loop then looks for a likeness,
// and writes the touched lines back as it has compared them, with all their punctuation changed. So it gets the file's own
// text instead, with the changes that the model has made to its copy of it.
import { plainSigns, plainText } from "@velmora/shared/utils/alike-text.ts";
import type { Change } from "diff";

export interface TextEdit {
  oldText: string;
  newText: string;
}

/** A sign, a number, the dots of "……", or a line's end with the blanks before it. Nothing of them is changed by itself. */
interface Piece {
  own: string;
  /** As it is compared. */
  plain: string;
}

/** The same piece as the model and as the file have it. */
interface Pair {
  said: string;
  own: string;
}

/** Neighbouring lines with more are written as the model has them. */
const MOST_CHANGES = 2000;
const OPENING = /^[\p{Ps}\p{Pi}]$/u;
/** The halves that are compared as others. */
const HALVES = ["“”", "‘’", "（）", "［］", "｛｝"];
const SIGNS = new Intl.Segmenter(undefined, { granularity: "grapheme" });
const UNDIVIDED = /(…+|[\d０-９]+)/;

/**
 * `fileText` is what the edits are for. An old text that fits nowhere, or in several places, stays as it is, since the
 * agent loop refuses it.
 */
export async function takeOwnText(fileText: string, edits: readonly TextEdit[], path: string): Promise<TextEdit[]> {
  const text = withPlainEnds(fileText);
  let plain: string | undefined;
  const fitted: TextEdit[] = [];
  for (const edit of edits) {
    const [said, wanted] = [withPlainEnds(edit.oldText), withPlainEnds(edit.newText)];
    if (text.includes(said)) {
      fitted.push(edit);
      continue;
    }
    plain ??= plainText(text);
    const around = plain.split(plainText(said));
    fitted.push(around.length === 2 ? await changeOwnText(text, around[0]!, said, wanted, path) : edit);
  }
  return fitted;
}

export const withPlainEnds = (text: string): string => text.replace(/\r\n?/g, "\n");

async function changeOwnText(text: string, plainBefore: string, said: string, wanted: string, path: string) {
  const linesBefore = plainBefore.split("\n");
  const line = linesBefore.length - 1;
  const touched = text.split("\n").slice(line, line + said.split("\n").length);
  const pairs = pairUp(splitPieces(said), splitPieces(touched.join("\n")), linesBefore[line]!.length);
  // Only a part of a sign may fit, such as one dot of "…".
  if (!pairs || plainText(join(pairs)) !== plainText(said))
    throw new Error(`Could not find the exact text in ${path}. The old text must match exactly.`);
  const changes = await findChanges(said, wanted);
  return { oldText: join(pairs), newText: join(closeAlike(pairs, writeNumbersAlike(repeatChanges(pairs, changes)))) };
}

/** Sign by sign, which would take seconds for many changes. So these are first looked for line by line. */
async function findChanges(said: string, wanted: string): Promise<Change[]> {
  const { diffChars, diffLines } = await import("diff");
  const compare = (before: string, after: string) => diffChars(before, after, { maxEditLength: MOST_CHANGES });
  const lines = () =>
    diffLines(said, wanted).flatMap((change, index, all) => {
      const next = all[index + 1];
      if (change.removed && next?.added) return compare(change.value, next.value) ?? [change, next];
      return change.added && all[index - 1]?.removed ? [] : change;
    });
  return compare(said, wanted) ?? lines();
}

const join = (pairs: readonly Pair[]): string => pairs.map(({ own }) => own).join("");

function splitPieces(text: string): Piece[] {
  const lines = text.split("\n");
  return lines.flatMap((line, index) => {
    const words = line.trimEnd();
    const parts = words
      .split(UNDIVIDED)
      .flatMap((part, at) => (at % 2 === 1 ? [part] : Array.from(SIGNS.segment(part), ({ segment }) => segment)));
    const signs = parts.map((own) => ({ own, plain: plainSigns(own) }));
    const plain = index < lines.length - 1 ? "\n" : "";
    const end = { own: line.slice(words.length) + plain, plain };
    return end.own ? [...signs, end] : signs;
  });
}

/** `start` is where the said text begins in the file's, as both are compared. */
function pairUp(said: readonly Piece[], own: readonly Piece[], start: number): Pair[] | undefined {
  let next = 0;
  let ahead = start;
  for (; ahead > 0 && own[next]; next++) ahead -= own[next]!.plain.length;
  const pairs: Pair[] = [];
  for (const piece of said) {
    // One sign of the file may stand for several of the model's, as "…" for three dots.
    if (ahead === 0) pairs.push({ said: "", own: "" });
    const pair = pairs.at(-1);
    if (!pair) return undefined;
    pair.said += piece.own;
    ahead += piece.plain.length;
    for (; ahead > 0 && own[next]; next++) {
      pair.own += own[next]!.own;
      ahead -= own[next]!.plain.length;
    }
    // Blanks at the end aren't compared, but may stand there.
    const isThere =
      !piece.plain &&
      own
        .slice(next)
        .map((one) => one.own)
        .join("")
        .startsWith(piece.own);
    if (isThere) pair.own = piece.own;
  }
  return ahead === 0 ? pairs : undefined;
}

/** Changes the file's text as the model has changed its own. */
function repeatChanges(pairs: readonly Pair[], changes: readonly Change[]): Pair[] {
  const written: Pair[] = [];
  let at = 0;
  for (const { value, added, removed } of changes) {
    if (added) {
      // "(乙)" becomes "(甲)(乙)": the first bracket is the new one, since the old one stays with its word.
      let text = value;
      let place = { at: written.length, text };
      for (let at = written.length - 1; at >= 0 && text.endsWith(written[at]!.said); at--) {
        const { said, own } = written[at]!;
        text = said + text.slice(0, text.length - said.length);
        if (OPENING.test(own)) place = { at, text };
      }
      written.splice(place.at, 0, { said: place.text, own: place.text });
    } else {
      if (!removed) written.push(...cut(pairs, at, at + value.length));
      at += value.length;
    }
  }
  return written;
}

/** "８号" with one more digit becomes "18号", not "1８号". */
function writeNumbersAlike(written: readonly Pair[]): Pair[] {
  const isBeside = (index: number) =>
    /\d$/.test(written[index - 1]?.own ?? "") || /^\d/.test(written[index + 1]?.own ?? "");
  return written.map((pair, index) =>
    /^[０-９]+$/.test(pair.own) && isBeside(index) ? { said: pair.said, own: pair.said } : pair,
  );
}

/**
 * Of `"点“退出”停止"`, `"退出"` keeps the first quote and the third. A quote or bracket that has lost its other half is
 * written as the model has it, so that both are of one kind.
 */
function closeAlike(pairs: readonly Pair[], written: readonly Pair[]): Pair[] {
  const before = findSingle(pairs);
  const after = findSingle(written);
  return written.map((pair) => (after.has(pair) && !before.has(pair) ? { said: pair.said, own: pair.said } : pair));
}

/** The quotes and brackets without their other half. */
function findSingle(pairs: readonly Pair[]): Set<Pair> {
  const single = new Set<Pair>();
  for (const pair of pairs) {
    if (!HALVES.some((both) => pair.own && both.includes(pair.own))) continue;
    const opening = [...single].findLast(({ own }) => HALVES.includes(own + pair.own));
    if (opening) single.delete(opening);
    else single.add(pair);
  }
  return single;
}

/** The pairs in this part of the said text. Where a part of a pair has changed, the rest is as the model has it. */
function cut(pairs: readonly Pair[], from: number, to: number): Pair[] {
  let end = 0;
  return pairs.flatMap((pair) => {
    const start = end;
    end += pair.said.length;
    if (start >= from && end <= to) return [pair];
    const part = pair.said.slice(Math.max(0, from - start), Math.max(0, to - start));
    return part ? [{ said: part, own: part }] : [];
  });
}
