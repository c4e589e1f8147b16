// Shows the tables of older formats, which don't say in which column a cell is, only where it ends on the page.
import { joinLines } from "./lines.ts";
import { SAME_AS_ABOVE } from "./word/merged-cells.ts";

export interface CellEdge {
  /** In twentieths of a point. */
  right: number;
  isAbove: boolean;
}

/** The texts of the cells, and where each of them ends. */
export interface EdgedRow {
  texts: string[];
  cells: CellEdge[];
}

/** Edges that are closer together belong to the same column. */
const SAME_EDGE = 20;

/** Returns a line for each row, with a tab between the cells. Empty cells at the end are left out. */
export function showEdgedRows(rows: readonly EdgedRow[]): string[] {
  const edges: number[] = [];
  for (const right of rows.flatMap(({ cells }) => cells.map((cell) => cell.right)).sort((one, other) => one - other))
    if (right - (edges.at(-1) ?? Number.NEGATIVE_INFINITY) > SAME_EDGE) edges.push(right);
  return rows.map(({ texts, cells }) => {
    const line: string[] = [];
    for (const [index, text] of texts.entries()) {
      const { right, isAbove } = cells[index] ?? { right: 0, isAbove: false };
      line.push(isAbove ? SAME_AS_ABOVE : joinLines(text).replaceAll("\t", " "));
      // A cell over several columns is followed by empty ones.
      const end = edges.findLastIndex((edge) => edge <= right + SAME_EDGE);
      while (line.length <= end) line.push("");
    }
    return line.join("\t").trimEnd();
  });
}
