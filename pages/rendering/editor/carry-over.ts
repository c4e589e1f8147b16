// When a block of a document is edited, it is written as Markdown again, which may format it differently than its
// original text. This applies only the edit to the original text, and keeps the original's formatting.
import { findChanges } from "../../rules/text-changes.ts";

/** Where the text that replaces a part of the original may begin and end: anywhere, at blanks, or at line breaks. */
const EDGES = [/^/, /^\s/, /\n/];

/**
 * `before` is the unedited block as the writer formats it. The returned function takes the edited block in the same
 * format, and returns several possible texts. The first one keeps most of the original, but may have another meaning,
 * for instance if a letter that was typed after an address becomes a part of it. So callers have to check them in
 * order.
 */
export function carryOver(original: string, before: string): (after: string) => string[] {
  const [read, old] = [cut(original), cut(before)];
  const places = findPlaces(old, read);
  const startOf = (piece: number) => places[piece] ?? (piece === 0 ? 0 : endOf(piece - 1));
  const endOf = (piece: number) => (places[piece] === undefined ? undefined : places[piece] + 1);
  return (after) => {
    const now = cut(after);
    const changes = findChanges(old, now);
    return EDGES.map((edge) => {
      // The original may have a line break where the writer has a blank.
      const isEdge = (piece: number) => edge.test(old[piece]!) || edge.test(read[places[piece]!] ?? "");
      const edits: Edit[] = [];
      let shift = 0;
      for (const change of changes) {
        let { from, to } = change;
        while (from > 0 && !isEdge(from - 1)) from--;
        while (to < old.length && !isEdge(to)) to++;
        // Pieces that don't exist in the original are replaced together with the edit.
        let start = startOf(from);
        while (start === undefined) start = startOf(--from);
        // Where two Chinese lines are shown as one, the upper one goes on.
        if (from === to && from > 0) start = endOf(from - 1) ?? start;
        let end = from === to ? start : (endOf(to - 1) ?? places[to]);
        while (end === undefined) end = places[++to];
        let first = from + shift;
        shift += change.added.length - (change.to - change.from);
        for (let last = edits.at(-1); last && (from < last.to || start < last.end); last = edits.at(-1)) {
          edits.pop();
          [from, to] = [Math.min(from, last.from), Math.max(to, last.to)];
          [start, end] = [Math.min(start, last.start), Math.max(end, last.end)];
          first = last.first + from - last.from;
        }
        edits.push({ from, to, first, next: to + shift, start, end });
      }
      let [text, done] = ["", 0];
      for (const { first, next, start, end } of edits) {
        text += [...read.slice(done, start), ...now.slice(first, next)].join("");
        done = end;
      }
      return text + read.slice(done).join("");
    });
  };
}

/** The pieces of the written text that an edit replaces, those of the edited text, and where they are in the original. */
interface Edit {
  from: number;
  to: number;
  first: number;
  next: number;
  start: number;
  end: number;
}

/** Splits text into pieces: words, targets of links, blanks, dashes and single characters. */
const cut = (text: string): string[] =>
  text.match(/\]\(<[^<>\n]*>\)|\]\([^\s()]*\)|\]\[[^[\]]*\]|\s+|[^\W_]+|-+|./gsu) ?? [];
const isWord = (piece: string) => /^[^\s!-/:-@[-`{-~]/.test(piece);

/**
 * Pieces of the same kind can replace each other: all blanks and line breaks, all targets of links, and the characters
 * for lists and emphasis.
 */
function kindOf(piece: string): string {
  if (/^\s/.test(piece)) return " ";
  if (/^\][([]/.test(piece)) return "](";
  return /^[-+*_]/.test(piece) ? "*" : piece;
}

/** How many pieces to search for the next word that both texts have in common. */
const REACH = 200;

/**
 * Returns each piece's index in the original, or undefined if it isn't there. The end of the text counts as a piece.
 */
function findPlaces(pieces: string[], original: string[]): (number | undefined)[] {
  const [all, wanted] = [pieces.map(kindOf), original.map(kindOf)];
  const places: (number | undefined)[] = [];
  let [piece, place] = [0, 0];
  // Pieces between two common words are compared together, because each of them may match several others.
  let [first, firstPlace] = [0, 0];
  while (piece < all.length && place < wanted.length) {
    if (all[piece] === wanted[place]) {
      places[piece++] = place++;
      if (isWord(all[piece - 1]!)) [first, firstPlace] = [piece, place];
      continue;
    }
    const next = findWord(piece, place);
    if (!next) break;
    if (piece - first > REACH) [first, firstPlace] = [piece, place];
    places.length = first;
    for (const [at, there] of pairUp(pieces.slice(first, next[0]), original.slice(firstPlace, next[1])))
      places[first + at] = firstPlace + there;
    [piece, place] = [first, firstPlace] = next;
  }
  places[all.length] = wanted.length;
  return places;

  function findWord(piece: number, place: number): [piece: number, place: number] | undefined {
    for (let distance = 1; distance <= REACH; distance++) {
      for (let over = 0; over <= distance; over++) {
        const [at, there] = [piece + over, place + distance - over];
        if (at < all.length && all[at] === wanted[there] && isWord(all[at]!)) return [at, there];
      }
    }
  }
}

/** Finds the best pairs of matching pieces in the same order. Equal pieces count more than pieces of the same kind. */
function pairUp(a: string[], b: string[]): [number, number][] {
  const weigh = (i: number, j: number) => (a[i] === b[j] ? 2 : Number(kindOf(a[i]!) === kindOf(b[j]!)));
  const best = Array.from({ length: a.length + 1 }, () => Array<number>(b.length + 1).fill(0));
  const paired = (i: number, j: number) => weigh(i, j) && weigh(i, j) + best[i + 1]![j + 1]!;
  for (let i = a.length - 1; i >= 0; i--) {
    for (let j = b.length - 1; j >= 0; j--) best[i]![j] = Math.max(paired(i, j), best[i + 1]![j]!, best[i]![j + 1]!);
  }
  const pairs: [number, number][] = [];
  for (let [i, j] = [0, 0]; i < a.length && j < b.length; ) {
    if (best[i]![j] === best[i + 1]![j]) i++;
    else if (best[i]![j] === best[i]![j + 1]) j++;
    else pairs.push([i++, j++]);
  }
  return pairs;
}
