// A block was written anew because of one change in it. This makes the same change in the text that the block was read
// from, which spells some things differently, and leaves all else in it as it stood.

/** Where the text that is taken over may begin and end: at any sign, between words, or between lines. */
const EDGES = [/^/, /^\s/, /\n/];

/**
 * `before` is how a writer spells the original. The function takes what the same writer makes of the changed block, and
 * gives several texts. The first keeps most of the original, but may read differently: a letter behind an address
 * becomes a part of that.
 */
export function carryOver(original: string, before: string): (after: string) => string[] {
  const [read, old] = [cut(original), cut(before)];
  const places = findPlaces(old, read);
  const startOf = (piece: number) => places[piece] ?? (piece === 0 ? 0 : endOf(piece - 1));
  const endOf = (piece: number) => (places[piece] === undefined ? undefined : places[piece] + 1);
  return (after) => {
    const now = cut(after);
    const shorter = Math.min(old.length, now.length);
    let head = 0;
    while (head < shorter && old[head] === now[head]) head++;
    let tail = 0;
    while (tail < shorter - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
    return EDGES.map((edge) => {
      let [from, to] = [head, old.length - tail];
      while (from > 0 && !edge.test(old[from - 1]!)) from--;
      while (to < old.length && !edge.test(old[to]!)) to++;
      // Pieces that have no counterpart in the original go along with the change.
      let start = startOf(from);
      while (start === undefined) start = startOf(--from);
      let end = from === to ? start : (endOf(to - 1) ?? places[to]);
      while (end === undefined) end = places[++to];
      return [...read.slice(0, start), ...now.slice(from, now.length - old.length + to), ...read.slice(end)].join("");
    });
  };
}

/** A link's target is one piece, and so is a word. Each other sign stands alone, and Chinese has no other words. */
const cut = (text: string): string[] =>
  text.match(/\]\(<[^<>\n]*>\)|\]\([^\s()]*\)|\]\[[^[\]]*\]|\s+|[^\W_]+|-+|./gsu) ?? [];
const isWord = (piece: string) => /^[^\s!-/:-@[-`{-~]/.test(piece);

/** Pieces of one kind say the same: breaks of lines and blanks, targets of links, and the signs of lists and emphasis. */
function kindOf(piece: string): string {
  if (/^\s/.test(piece)) return " ";
  if (/^\][([]/.test(piece)) return "](";
  return /^[-+*_]/.test(piece) ? "*" : piece;
}

/** How far to look for the word with which both texts go on together. */
const REACH = 200;

/** For each piece its place in the original, as far as it has one. The end is a place too. */
function findPlaces(pieces: string[], original: string[]): (number | undefined)[] {
  const [all, wanted] = [pieces.map(kindOf), original.map(kindOf)];
  const places: (number | undefined)[] = [];
  let [piece, place] = [0, 0];
  // Signs between two words are compared as a whole: each of them alone may stand for another.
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

/** The row of pairs that says most, of pieces in the same order: the same piece before another of its kind. */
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
