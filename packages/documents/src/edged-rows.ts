// Tables of formats that only say where each cell ends on the page. Cells lie in columns by that.
import { SAME_AS_ABOVE } from "./word/merged-cells.ts";

export interface CellEdge {
  /** In twentieths of a point. */
  right: number;
  isAbove: boolean;
}

/** What its cells say, and how they lie. */
export interface EdgedRow {
  texts: string[];
  cells: CellEdge[];
}

/** Edges of cells that lie closer together are one. */
const SAME_EDGE = 20;

/** Returns each row with a tab between its cells, and without those at its end that are empty. */
export function showEdgedRows(rows: readonly EdgedRow[]): string[] {
  const edges: number[] = [];
  for (const right of rows.flatMap(({ cells }) => cells.map((cell) => cell.right)).sort((one, other) => one - other))
    if (right - (edges.at(-1) ?? Number.NEGATIVE_INFINITY) > SAME_EDGE) edges.push(right);
  return rows.map(({ texts, cells }) => {
    const line: string[] = [];
    for (const [index, text] of texts.entries()) {
      const { right, isAbove } = cells[index] ?? { right: 0, isAbove: false };
      const shown = text
        .split("\n")
        .map((part) => part.trim())
        .filter(Boolean)
        .join(" / ");
      line.push(isAbove ? SAME_AS_ABOVE : shown);
      // What it covers beside it is empty.
      while (line.length < edges.findLastIndex((edge) => edge <= right + SAME_EDGE) + 1) line.push("");
    }
    return line.join("\t").trimEnd();
  });
}
