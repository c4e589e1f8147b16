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

type Sides = readonly [before: string, after: string];
/** What kinds of things stand beside each piece, whether its line has Chinese, and the other half of a quote or bracket. */
type Places = Map<Pair, { sides: Sides; isInChinese: boolean; other?: Pair }>;

/** Neighbouring lines with more are written as the model has them. */
const MOST_CHANGES = 2000;
const OPENING = /^[\p{Ps}\p{Pi}]$/u;
const HALVES = ["“”", "‘’", "（）", "［］", "｛｝", "()", "[]", "{}"];
const SIGN = /^[^\p{L}\p{N}\n]+$/u;
const QUOTE = /["']/;
/** What follows a quote that closes. */
const CLOSED = /[\s,:;)\]}]/;
const CHINESE_TEXT = /[\u3001-\u30ff\p{Script=Han}]/u;
const CHINESE = "文";
const WORD = "a";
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
    fitted.push(around.length === 2 ? await changeOwnText(text, [around[0]!, around[1]!], said, wanted, path) : edit);
  }
  return fitted;
}

export const withPlainEnds = (text: string): string => text.replace(/\r\n?/g, "\n");

/** `around` is what the file has before and after the said text, as both are compared. */
async function changeOwnText(text: string, around: Sides, said: string, wanted: string, path: string) {
  const linesBefore = around[0].split("\n");
  const line = linesBefore.length - 1;
  const touched = text.split("\n").slice(line, line + said.split("\n").length);
  const pairs = pairUp(splitPieces(said), splitPieces(touched.join("\n")), linesBefore[line]!.length);
  // Only a part of a sign may fit, such as one dot of "…".
  if (!pairs || plainText(join(pairs)) !== plainText(said))
    throw new Error(`Could not find the exact text in ${path}. The old text must match exactly.`);
  // Blanks at the end that only the model has. They are needed before words that it adds there, but not before a new line.
  const blanks = pairs.at(-1)?.own === "" ? pairs.pop()!.said : "";
  const cutBlanks = (one: string) => (one.endsWith(blanks) ? one.slice(0, one.length - blanks.length) : one);
  const changes = await findChanges(cutBlanks(said), cutBlanks(wanted));
  const last = changes.at(-1);
  if (blanks && last?.added) last.value = last.value.replace(/^[^\S\n]+\n/, "\n");
  const written = keepInPlace(pairs, writeNumbersAlike(repeatChanges(pairs, changes)), around);
  if (written) return { oldText: join(pairs), newText: join(written) };
  throw new Error(
    `Could not tell whether the new text has the quotes of ${path}. The old text must match exactly:\n${join(pairs)}`,
  );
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
 * Signs are also alike by chance: when "如果失败：" becomes "if failed:", the colon is a new one. So a sign stays the file's only
 * if its place is the same, and a quote or bracket only together with its other half. All others are written as the model
 * has them. Undefined if nobody can tell: both quotes of a pair come again in another place.
 */
function keepInPlace(pairs: readonly Pair[], written: readonly Pair[], around: Sides): Pair[] | undefined {
  const own = new Set(pairs);
  const signs = written.flatMap((pair) =>
    own.has(pair) ? pair : Array.from(pair.own, (sign) => ({ said: sign, own: sign })),
  );
  const [before, after] = [findPlaces(pairs, around), findPlaces(signs, around)];
  const kept: Pair[] = [];
  for (const pair of signs) {
    const isInPlace = pair.own === pair.said || !SIGN.test(pair.said) || staysInPlace(pair, before, after);
    if (isInPlace === undefined) return undefined;
    kept.push(isInPlace ? pair : { said: pair.said, own: pair.said });
  }
  return kept;
}

/** Undefined if nobody can tell. */
function staysInPlace(pair: Pair, before: Places, after: Places): boolean | undefined {
  const { other } = before.get(pair)!;
  if (other && after.get(pair)!.other !== other) return false;
  const halves = other ? [pair, other] : [pair];
  const sidesIn = (places: Places) => halves.map((half) => places.get(half)!.sides);
  const [was, is] = [sidesIn(before), sidesIn(after)];
  const isQuote = QUOTE.test(pair.said);
  const isEnglish = !was.flat().includes(CHINESE);
  if (isEnglish && (isQuote || pair.said.startsWith("-"))) return true;
  const { isInChinese } = after.get(pair)!;
  const hasNewWord = (sides: Sides, now: Sides) => isInChinese && isBesideNewWord(sides, now);
  if (!isQuote) {
    // As when "# 关闭（conn）：" becomes "close(conn):".
    const hasLostChinese = before.get(pair)!.isInChinese && !isInChinese;
    if (hasLostChinese && pair.said !== " " && is.flat().some((side) => side === WORD || side === "\n")) return false;
    return (
      was.some((sides, index) => isAlike(sides, is[index]!, pair.said)) ||
      was.every((sides, index) => hasNewWord(sides, is[index]!))
    );
  }
  // The other half lies outside of the edit.
  if (!other) return true;
  const outside = ([one, two]: Sides[]): Sides => (OPENING.test(pair.own) ? [one![0], two![1]] : [two![0], one![1]]);
  return isAlike(outside(was), outside(is), pair.said) || hasNewWord(outside(was), outside(is)) || undefined;
}

/** Whether a sign still touches Chinese text, or else the same kinds of things. A blank may indent any text. */
function isAlike(was: Sides, is: Sides, sign: string): boolean {
  if (sign === " " && was[0] === is[0] && /\s/.test(is[0])) return true;
  const isParted = /[,:;]/.test(sign) && is[1] === " ";
  return (is.includes(CHINESE) && !isParted) || was.every((side, index) => side === is[index]);
}

/** As when "联系部门：" becomes "联系ACME：". */
const isBesideNewWord = (was: Sides, is: Sides): boolean =>
  was.some((side, index) => side === is[index] && was[1 - index] === CHINESE && is[1 - index] === WORD);

function findPlaces(pairs: readonly Pair[], around: Sides): Places {
  const text = around[0].slice(-1) + pairs.map(({ said }) => said).join("") + around[1].slice(0, 1);
  const areChinese = text.split("\n").map((line) => CHINESE_TEXT.test(line));
  const places: Places = new Map();
  const open: Pair[] = [];
  let start = around[0] ? 1 : 0;
  let line = around[0].endsWith("\n") ? 1 : 0;
  for (const pair of pairs) {
    const end = start + pair.said.length;
    const sides: Sides = [kindOf(text[start - 1]), kindOf(text[end])];
    start = end;
    places.set(pair, { sides, isInChinese: areChinese[line]! });
    if (pair.said.endsWith("\n")) line++;
    const other = open.at(-1);
    if (other && HALVES.includes(other.own + pair.own)) {
      places.get(pair)!.other = open.pop();
      places.get(other)!.other = pair;
    } else if (HALVES.some(([first]) => first === pair.own) && !(QUOTE.test(pair.said) && CLOSED.test(sides[1]))) {
      open.push(pair);
    }
  }
  return places;
}

/** A letter stands for all words but Chinese ones, and each sign for itself. */
function kindOf(sign = "\n"): string {
  if (CHINESE_TEXT.test(sign)) return CHINESE;
  return sign.replace(/[\p{L}\p{N}]/u, WORD).replace(/[^\S\n]/, " ");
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
