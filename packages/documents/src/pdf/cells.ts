// Finds the tables whose cells are framed by lines. What stands in the same frame is a cell, whatever its lines and
// distances are, and cells with the same upper side are a row.
import { SAME_BORDER } from "./limits.ts";
import type { TextPiece } from "./pieces.ts";
import { isFigure, middleOf } from "./span.ts";
import { partNames } from "./sums.ts";
import { boxAround, findTagged, type TaggedTable } from "./tagged.ts";

/** A line or an area on the page, which grows upwards. */
export interface Rule {
  left: number;
  right: number;
  bottom: number;
  top: number;
}

/** Maps and drawings have more, and no tables. */
const MOST_RULES = 2000;

interface Frame extends Rule {
  levels: Rule[];
  uprights: Rule[];
}

/** A cell of a table, with what is written in it. */
export interface FramedCell {
  box: Rule;
  pieces: TextPiece[];
}

/** Returns tables, which consist of rows of cells, and the pieces before, between and after them. */
export function findTables(
  pieces: readonly TextPiece[],
  rules: readonly Rule[],
  tags: readonly TaggedTable[],
): { tables: FramedCell[][][]; texts: TextPiece[][] } {
  const frames = findFrames(rules);
  const free = new Set(pieces);
  const places = new Map(pieces.map((piece, index) => [piece, index]));
  const tables: { first: number; frame: Rule; rows: FramedCell[][] }[] = [];
  for (const frame of frames) {
    const found: FramedCell[] = [];
    for (const piece of pieces) {
      const box = free.has(piece) && boxOf(piece, frame);
      if (!box) continue;
      const cell = found.find((other) => isSame(other.box.left, box.left) && isSame(other.box.top, box.top));
      if (cell) cell.pieces.push(piece);
      else found.push({ box, pieces: [piece] });
    }
    const cells = partNames(found, frame);
    const parts = hasRows(cells, places) ? partAround(cells, frame) : [cells];
    if (!parts.every(isTable)) continue;
    const first = pieces.indexOf(cells[0]!.pieces[0]!);
    for (const part of parts) {
      for (const cell of part) for (const piece of cell.pieces) free.delete(piece);
      const tops = part.map(({ box }) => box.top).sort((one, other) => other - one);
      const rows = tops
        .filter((top, index) => index === 0 || !isSame(top, tops[index - 1]!))
        .map((top) => part.filter(({ box }) => isSame(box.top, top)));
      for (const row of rows) row.sort((one, other) => one.box.left - other.box.left);
      const bottom = Math.min(...part.map(({ box }) => box.bottom));
      tables.push({ first, frame: { ...frame, top: tops[0]!, bottom }, rows });
    }
  }
  for (const tagged of tags) {
    const rows = findTagged(tagged, [...free]);
    const written = rows.flatMap((row) => row.flatMap((cell) => cell.pieces));
    if (!rows.some(({ length }) => length > 1)) continue;
    for (const piece of written) free.delete(piece);
    tables.push({ first: pieces.indexOf(written[0]!), frame: boxAround(written), rows });
  }
  tables.sort((one, other) => one.first - other.first);
  const texts: TextPiece[][] = [[], ...tables.map(() => [])];
  for (const [index, piece] of pieces.entries())
    if (free.has(piece))
      texts[tables.findLastIndex(({ first, frame }) => isAfter(piece, index, frame, first)) + 1]!.push(piece);
  return { tables: tables.map(({ rows }) => rows), texts };
}

const isTable = (cells: readonly FramedCell[]) =>
  cells.some(({ box }) => cells.some((other) => isSame(other.box.top, box.top) && !isSame(other.box.left, box.left)));

/**
 * Some tables have lines between their columns only, or around some of their cells. Then most numbers share a frame with
 * others that stand beside them, or were written after the rest of the row.
 */
function hasRows(cells: readonly FramedCell[], places: ReadonlyMap<TextPiece, number>): boolean {
  const counts = cells.map(({ pieces }) => {
    const figures = pieces.filter(({ str }) => isFigure(str));
    const isBeside = figures.some(
      ({ transform }, index) => index > 0 && isSame(transform[5]!, figures[index - 1]!.transform[5]!),
    );
    const isWhole = places.get(pieces.at(-1)!)! - places.get(pieces[0]!)! === pieces.length - 1;
    return isWhole && !isBeside ? Math.min(figures.length, 1) : figures.length;
  });
  const alone = counts.filter((count) => count === 1).length;
  return alone < counts.reduce((sum, count) => sum + count, 0) - alone;
}

/**
 * An invoice may have one frame for all: buyer and seller, the goods, and their sum with remarks. Lines from side to side
 * part it. The goods are the part with the most figures. If they have a head of their own, what stands above and below them
 * are tables, whose texts may have been written in any order.
 */
function partAround(cells: readonly FramedCell[], { left, right, levels }: Frame): FramedCell[][] {
  const isWide = (rule: Rule) => isSame(rule.left, left) && isSame(rule.right, right);
  const sides = levels.filter(isWide);
  const placeOf = ({ box }: FramedCell) => sides.filter(({ top }) => top > box.top - SAME_BORDER).length;
  const strips = [...Map.groupBy(cells, placeOf)].map(([place, strip]) => {
    const texts = strip.flatMap(({ pieces }) => pieces);
    return { place, count: strip.length, texts, figures: texts.filter(({ str }) => isFigure(str)) };
  });
  const goods = strips.reduce((one, other) => (other.figures.length > one.figures.length ? other : one));
  const highest = Math.max(...goods.figures.map(heightOf));
  const heads = goods.texts.filter((text) => heightOf(text) > highest + SAME_BORDER);
  // Where as many cells stand above or below the rows, they are the head or the sums of the same table.
  if (strips.some((strip) => strip !== goods && strip.count >= heads.length)) return [];
  const others = cells
    .filter(({ box }) => !isWide(box))
    .map((cell) => ({ ...cell, pieces: cell.pieces.toSorted(comparePlaces) }));
  return [others.filter((cell) => placeOf(cell) < goods.place), others.filter((cell) => placeOf(cell) > goods.place)];
}

const heightOf = ({ transform }: TextPiece) => transform[5]!;

const comparePlaces = (one: TextPiece, other: TextPiece) =>
  isSame(heightOf(one), heightOf(other)) ? one.transform[4]! - other.transform[4]! : heightOf(other) - heightOf(one);

const isSame = (one: number, other: number) => Math.abs(one - other) < SAME_BORDER;

/** Workbooks write some texts late, so that only their place tells whether they stand above or below a table. */
function isAfter({ width, transform }: TextPiece, index: number, frame: Rule, first: number): boolean {
  const [left, y] = transform.slice(4) as [number, number];
  const isInColumn = left < frame.right && left + width > frame.left;
  if (isInColumn && y > frame.top - SAME_BORDER) return false;
  return index > first || (isInColumn && y < frame.bottom);
}

/** The sides of the cell in which a text begins. */
function boxOf({ width, transform }: TextPiece, frame: Frame): Rule | undefined {
  const [, , slant = 0, height = 0, left = 0, baseline = 0] = transform;
  const size = Math.hypot(slant, height);
  const [x, y] = [left + Math.min(width, size) / 2, middleOf({ y: baseline, size })];
  if (x < frame.left || x > frame.right || y < frame.bottom || y > frame.top) return undefined;
  const levels = frame.levels.filter((rule) => rule.left - SAME_BORDER < x && rule.right + SAME_BORDER > x);
  const uprights = frame.uprights.filter((rule) => rule.bottom - SAME_BORDER < y && rule.top + SAME_BORDER > y);
  return {
    left: Math.max(frame.left, ...uprights.map((rule) => rule.left).filter((place) => place <= x)),
    right: Math.min(frame.right, ...uprights.map((rule) => rule.left).filter((place) => place > x)),
    bottom: Math.max(frame.bottom, ...levels.map((rule) => rule.top).filter((place) => place <= y)),
    top: Math.min(frame.top, ...levels.map((rule) => rule.top).filter((place) => place > y)),
  };
}

/** Lines that touch one another, in both directions. The smallest come first, since a page may have a frame, too. */
function findFrames(rules: readonly Rule[]): Frame[] {
  const levels = joinLevels(rules);
  const uprights = joinUprights(rules);
  let frames: Frame[] = [];
  if (levels.length + uprights.length > MOST_RULES) return frames;
  for (const rule of [...levels, ...uprights]) {
    const own: Frame = { ...rule, levels: isUpright(rule) ? [] : [rule], uprights: isUpright(rule) ? [rule] : [] };
    const touched = frames.filter((frame) =>
      (isUpright(rule) ? frame.levels : frame.uprights).some(
        (other) =>
          other.left < rule.right + SAME_BORDER &&
          other.right > rule.left - SAME_BORDER &&
          other.bottom < rule.top + SAME_BORDER &&
          other.top > rule.bottom - SAME_BORDER,
      ),
    );
    const parts = [...touched, own];
    frames = frames.filter((frame) => !touched.includes(frame));
    frames.push({
      left: Math.min(...parts.map(({ left }) => left)),
      right: Math.max(...parts.map(({ right }) => right)),
      bottom: Math.min(...parts.map(({ bottom }) => bottom)),
      top: Math.max(...parts.map(({ top }) => top)),
      levels: parts.flatMap((part) => part.levels),
      uprights: parts.flatMap((part) => part.uprights),
    });
  }
  const areaOf = (frame: Rule) => (frame.right - frame.left) * (frame.top - frame.bottom);
  return frames
    .filter((frame) => frame.levels.length > 1 && frame.uprights.length > 0)
    .sort((one, other) => areaOf(one) - areaOf(other));
}

const isUpright = (rule: Rule) => rule.top - rule.bottom > rule.right - rule.left;

export const joinLevels = (rules: readonly Rule[]) => joinRules(rules.filter((rule) => !isUpright(rule)));

export const joinUprights = (rules: readonly Rule[]) => joinRules(rules.filter(isUpright).map(turn)).map(turn);

const turn = ({ left, right, bottom, top }: Rule): Rule => ({ left: bottom, right: top, bottom: left, top: right });

/** Borders are often drawn cell by cell, or as narrow areas with two sides. */
function joinRules(levels: readonly Rule[]): Rule[] {
  const joined: Rule[] = [];
  for (const rule of levels.toSorted((one, other) => one.top - other.top || one.left - other.left)) {
    let last: Rule | undefined;
    for (let index = joined.length - 1; !last && index >= 0 && rule.top - joined[index]!.top < SAME_BORDER; index--)
      if (rule.left < joined[index]!.right + SAME_BORDER && rule.right > joined[index]!.left - SAME_BORDER)
        last = joined[index];
    if (last) Object.assign(last, { left: Math.min(last.left, rule.left), right: Math.max(last.right, rule.right) });
    else joined.push({ ...rule });
  }
  return joined;
}
