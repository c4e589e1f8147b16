// In which columns the cells of a table stand, if some of them reach over several columns or rows.

/** How a table shows the place below a cell that reaches down to it. */
export const SAME_AS_ABOVE = "（同上）";

/** A column of a row: a cell, or the rest of one that begins on its left or further up. */
export type CellPlace<Cell> = Cell | "left" | "above";

/**
 * Columns in which no cell begins are left out, since pages give cells any width. Its text is also sent to pages, so it
 * must not use anything outside itself.
 */
export function placeCells<Cell extends object>(
  rows: readonly (readonly Cell[])[],
  spanOf: (cell: Cell) => { columns: number; rows: number },
): CellPlace<Cell>[][] {
  const MOST_COLUMNS = 200;
  /** For each column: the row below the cell that reaches down here, and whether it begins in this column. */
  const reach: { end: number; isFirst: boolean }[] = [];
  const used = new Set<number>();
  const lines = rows.map((cells, row) => {
    const line: CellPlace<Cell>[] = [];
    const isTaken = () => (reach[line.length]?.end ?? 0) > row;
    const pass = () => line.push(isTaken() && reach[line.length]!.isFirst ? "above" : "left");
    for (const cell of cells) {
      while (isTaken()) pass();
      const span = spanOf(cell);
      const first = line.length;
      used.add(first);
      line.push(cell);
      const end = Math.max(first + 1, Math.min(first + (span.columns || 1), MOST_COLUMNS));
      while (line.length < end) line.push("left");
      // A height of 0 reaches to the end.
      const below = span.rows === 0 ? rows.length : row + (span.rows || 1);
      for (let column = first; column < end; column++) reach[column] = { end: below, isFirst: column === first };
    }
    while (line.length < reach.length) pass();
    return line;
  });
  return lines.map((line) => line.filter((_, column) => used.has(column)));
}
