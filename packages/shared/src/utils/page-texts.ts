// What parts of a web page say, for all who read pages. Each function must stand alone, since its text is also sent into
// pages.

/** How many columns and rows a table's cell reaches over. No rows means all that are left. */
export interface CellSize {
  columns: number;
  rows: number;
}

/** The number of the cell that begins there, or what a cell on the left or further up reaches over. */
export type TablePlace = number | "left" | "above";

/** What stands in each column of each row. Columns in which no cell begins are left out, as on the screen. */
export function placeCells(rows: readonly (readonly CellSize[])[]): TablePlace[][] {
  /** As in browsers. */
  const MOST_COLUMNS = 1000;
  const reached: { until: number; place: TablePlace }[] = [];
  const begun = new Set<number>();
  const grid = rows.map((cells, row) => {
    const places: TablePlace[] = [];
    const isReached = () => (reached[places.length]?.until ?? -1) >= row;
    const passReached = () => {
      while (isReached()) places.push(reached[places.length]!.place);
    };
    for (const [index, cell] of cells.entries()) {
      passReached();
      begun.add(places.length);
      const until = row + (cell.rows || Number.POSITIVE_INFINITY) - 1;
      for (let column = 0; column < Math.min(cell.columns || 1, MOST_COLUMNS); column++) {
        if (column > 0 && isReached()) break;
        reached[places.length] = { until, place: column === 0 ? "above" : "left" };
        places.push(column === 0 ? index : "left");
      }
    }
    passReached();
    return places;
  });
  return grid.map((places) => places.filter((_, column) => begun.has(column)));
}

/** A raised text: 10<sup>8</sup> is "10^8", but 5<sup>th</sup> is "5th" and a note stays "[1]". */
export function raisedText(text: string): string {
  return /^(?:[-−–+]?\d[\d.,]*[-−–+]?|[-−–+]|[a-z])$/i.test(text) ? `^${text}` : text;
}
