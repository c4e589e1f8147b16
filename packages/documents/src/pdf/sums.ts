// Below the goods of an invoice, often only the sums have a frame. Their names seem to share one large cell, but each
// belongs to the row of its sum.
import type { FramedCell, Rule } from "./cells.ts";
import type { TextPiece } from "./lines.ts";
import { isFigure, middleOf } from "./span.ts";

/** Borders end in each other's width, or a little before. In the page's units. */
const NEAR = 2.5;
/** Within a frame around the whole invoice, fewer lines may as well be a cell that covers several rows. */
const FEWEST_NAMES = 3;
/** Texts that are further apart, as a multiple of the font size, stand beside one another. */
const GAP = 1.5;

/** Puts the names of sums into rows of their own. All other cells stay as they are. */
export function partNames(
  cells: readonly FramedCell[],
  { levels, uprights }: { levels: readonly Rule[]; uprights: readonly Rule[] },
): FramedCell[] {
  return cells.flatMap((cell) => {
    const { left, right, bottom, top } = cell.box;
    const heights = levels
      .filter((rule) => rule.left < right + NEAR && rule.right > right + NEAR)
      .map((rule) => rule.top);
    const rows = Map.groupBy(cell.pieces, (piece) =>
      Math.max(bottom, ...heights.filter((place) => place <= heightOf(piece))),
    );
    if (rows.size < 2) return [cell];
    const isOpen =
      !uprights.some(
        (rule) => Math.abs(rule.left - left) < NEAR && rule.bottom < top - NEAR && rule.top > bottom + NEAR,
      ) &&
      !levels.some(
        (rule) => Math.abs(rule.top - bottom) < NEAR && rule.left < right - NEAR && rule.right > left + NEAR,
      );
    // The columns of the goods end above the names.
    const isBelowColumns = uprights.some(
      (rule) => rule.left > left + NEAR && rule.left < right - NEAR && Math.abs(rule.bottom - top) < NEAR,
    );
    const isBesideSum = ([place, names]: [number, TextPiece[]]) => {
      const beside = cells.filter(({ box }) => box !== cell.box && Math.abs(box.bottom - place) < NEAR);
      const isLine = names.every((name) => Math.abs(heightOf(name) - heightOf(names[0]!)) < NEAR);
      return isLine && beside.length === 1 && beside[0]!.pieces.every(({ str }) => isFigure(str));
    };
    const areBesideSums = rows.size >= FEWEST_NAMES && [...rows].every(isBesideSum);
    // A cell that covers several rows may show one of these signs, for instance where it goes on overleaf.
    if ([isOpen, isBelowColumns, areBesideSums].filter(Boolean).length < 2) return [cell];
    return [...rows].flatMap(([place, pieces]) => {
      const box = {
        ...cell.box,
        bottom: place,
        top: Math.min(top, ...heights.filter((height) => height > place + NEAR)),
      };
      const texts = partBeside(pieces);
      return texts.length === 1 ? [{ box, pieces }] : texts.map((text) => ({ ...text, box: { ...box, ...text.box } }));
    });
  });
}

/** A note may stand on the left of the names. */
function partBeside(pieces: readonly TextPiece[]) {
  const texts: { box: { left: number; right: number }; pieces: TextPiece[] }[] = [];
  for (const piece of pieces) {
    const [left, space] = [piece.transform[4]!, sizeOf(piece) * GAP];
    const right = left + piece.width;
    const text = texts.find(({ box }) => left < box.right + space && right > box.left - space);
    if (text) {
      text.pieces.push(piece);
      text.box = { left: Math.min(text.box.left, left), right: Math.max(text.box.right, right) };
    } else texts.push({ box: { left, right }, pieces: [piece] });
  }
  return texts;
}

const sizeOf = ({ transform: [, , slant = 0, height = 0] }: TextPiece) => Math.hypot(slant, height);

const heightOf = (piece: TextPiece) => middleOf({ y: piece.transform[5]!, size: sizeOf(piece) });
