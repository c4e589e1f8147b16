// Tables that the program has named as such in the file, with all their rows and cells. Word does so, also for tables
// without lines.
import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { FramedCell, Rule } from "./cells.ts";
import type { TextPiece } from "./pieces.ts";

type Node = Partial<NonNullable<Awaited<ReturnType<PDFPageProxy["getStructTree"]>>>> & { id?: string };

/** The marks of the texts in each cell, row by row. */
export type TaggedTable = number[][][];

/** A table that contains others is only there for the page's looks. */
export function readTags(node: Node): TaggedTable[] {
  const inside = (node.children ?? []).flatMap((child) => readTags(child as Node));
  if (node.role !== "Table" || inside.length > 0) return inside;
  return [find(node, /^TR$/).map((row) => find(row, /^T[DH]$/).map(marksOf))];
}

const find = (node: Node, role: RegExp): Node[] =>
  ((node.children ?? []) as Node[]).flatMap((child) => (role.test(child.role ?? "") ? [child] : find(child, role)));

const marksOf = ({ id, children = [] }: Node): number[] => {
  const mark = /_mc(\d+)$/.exec(id ?? "")?.[1];
  return mark ? [Number(mark)] : (children as Node[]).flatMap(marksOf);
};

/** The cells that have texts. In rows without joined cells, they are as wide as all texts of their column. */
export function findTagged(tags: TaggedTable, all: readonly TextPiece[]): FramedCell[][] {
  const rows = tags.map((row) =>
    row.map((marks) => {
      const pieces = all.filter(({ mark }) => mark !== undefined && marks.includes(mark));
      return { pieces, box: boxAround(pieces) };
    }),
  );
  const count = Math.max(...rows.map(({ length }) => length));
  const whole = rows.filter(({ length }) => length === count);
  for (let at = 0; at < count; at++) {
    const column = whole.map((row) => row[at]!);
    const { left, right } = boxAround(column.flatMap(({ pieces }) => pieces));
    for (const { box } of column) Object.assign(box, { left, right });
  }
  return rows.map((row) => row.filter(({ pieces }) => pieces.length > 0)).filter(({ length }) => length > 0);
}

export function boxAround(pieces: readonly TextPiece[]): Rule {
  const places = pieces.map(
    ({ width, transform: [, , , size = 0, x = 0, y = 0] }) => [x, x + width, y, y + size] as const,
  );
  return {
    left: Math.min(...places.map(([left]) => left)),
    right: Math.max(...places.map(([, right]) => right)),
    bottom: Math.min(...places.map(([, , bottom]) => bottom)),
    top: Math.max(...places.map(([, , , top]) => top)),
  };
}
