// Below the goods of an invoice, often only the sums have a frame. Their names seem to share one large cell, but each
// belongs to the row of its sum.
import type { FramedCell, Rule } from "./cells.ts";
import { GAP, SAME_BORDER } from "./limits.ts";
import type { TextPiece } from "./pieces.ts";
import { isFigure, middleOf } from "./span.ts";

/** Within a frame around the whole invoice, fewer lines may as well be a cell that covers several rows. */
const FEWEST_NAMES = 3;

/** Puts the names of sums into rows of their own. All other cells stay as they are. */
export function partNames(
  cells: readonly FramedCell[],
  { levels, uprights }: { levels: readonly Rule[]; uprights: readonly Rule[] },
): FramedCell[] {
  return cells.flatMap((cell) => {
    const { left, right, bottom, top } = cell.box;
    const heights = levels
      .filter((rule) => rule.left < right + SAME_BORDER && rule.right > right + SAME_BORDER)
      .map((rule) => rule.top);
    const rows = Map.groupBy(cell.pieces, (piece) =>
      Math.max(bottom, ...heights.filter((place) => place <= heightOf(piece))),
    );
    if (rows.size < 2 || isBesideNames(cell, cells)) return [cell];
    const isOpen =
      !uprights.some(
        (rule) =>
          Math.abs(rule.left - left) < SAME_BORDER &&
          rule.bottom < top - SAME_BORDER &&
          rule.top > bottom + SAME_BORDER,
      ) &&
      !levels.some(
        (rule) =>
          Math.abs(rule.top - bottom) < SAME_BORDER &&
          rule.left < right - SAME_BORDER &&
          rule.right > left + SAME_BORDER,
      );
    // The columns of the goods end above the names.
    const isBelowColumns = uprights.some(
      (rule) =>
        rule.left > left + SAME_BORDER && rule.left < right - SAME_BORDER && Math.abs(rule.bottom - top) < SAME_BORDER,
    );
    const isBesideSum = ([place, names]: [number, TextPiece[]]) => {
      const beside = cells.filter(({ box }) => box !== cell.box && Math.abs(box.bottom - place) < SAME_BORDER);
      const isLine = names.every((name) => Math.abs(heightOf(name) - heightOf(names[0]!)) < SAME_BORDER);
      return isLine && beside.length === 1 && beside[0]!.pieces.every(({ str }) => isFigure(str));
    };
    const areBesideSums = rows.size >= FEWEST_NAMES && [...rows].every(isBesideSum);
    // A cell that covers several rows may show one of these signs, for instance where it goes on overleaf.
    if ([isOpen, isBelowColumns, areBesideSums].filter(Boolean).length < 2) return [cell];
    return [...rows].flatMap(([place, pieces]) => {
      const box = {
        ...cell.box,
        bottom: place,
        top: Math.min(top, ...heights.filter((height) => height > place + SAME_BORDER)),
      };
      // They share the cell's whole width, since a narrow text would join the columns that it touches.
      return partBeside(pieces).map((text, index, texts) => ({
        pieces: text.pieces,
        box: {
          ...box,
          left: index === 0 ? left : text.box.left,
          right: texts[index + 1]?.box.left ?? right,
        },
      }));
    });
  });
}

/** Whether the names have cells of their own between this one and the sums. Then it is a note, which stays whole. */
function isBesideNames({ box }: FramedCell, cells: readonly FramedCell[]): boolean {
  const beside = cells.filter(
    (other) =>
      other.box.left > box.right - SAME_BORDER &&
      other.box.top < box.top + SAME_BORDER &&
      other.box.bottom > box.bottom - SAME_BORDER,
  );
  return beside.some(
    (name) =>
      name.pieces.every(({ str }) => !/\d/.test(str)) &&
      beside.some(
        (sum) => Math.abs(sum.box.top - name.box.top) < SAME_BORDER && sum.box.left > name.box.right - SAME_BORDER,
      ),
  );
}

/** A note may stand on the left of the names. */
function partBeside(pieces: readonly TextPiece[]) {
  const texts: { box: { left: number; right: number }; pieces: TextPiece[] }[] = [];
  for (const piece of pieces) {
    const [left, space] = [piece.transform[4]!, sizeOf(piece) * GAP.cell];
    const right = left + piece.width;
    const text = texts.find(({ box }) => left < box.right + space && right > box.left - space);
    if (text) {
      text.pieces.push(piece);
      text.box = { left: Math.min(text.box.left, left), right: Math.max(text.box.right, right) };
    } else texts.push({ box: { left, right }, pieces: [piece] });
  }
  return texts.sort((one, other) => one.box.left - other.box.left);
}

const sizeOf = ({ transform: [, , slant = 0, height = 0] }: TextPiece) => Math.hypot(slant, height);

const heightOf = (piece: TextPiece) => middleOf({ y: piece.transform[5]!, size: sizeOf(piece) });
