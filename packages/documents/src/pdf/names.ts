// Finds long names in the rows of a PDF's table, of which only one line stands beside the figures.
import { type Block, isNextLine } from "./blocks.ts";
import { SAME_PLACE, SAME_SPACE } from "./limits.ts";
import { isAmount, isFigure, isMet } from "./span.ts";

/** One line of a long name may stand beside the figures of its row, and the others above or below it. */
export function joinNames(all: readonly Block[][]): Block[][] {
  const rows = all.flatMap((row) => (row.length > 1 ? [row] : row[0]!.map((line) => [[line]])));
  for (let at = rows.length - 1; at >= 0; at--) {
    const above = findName(rows, at, -1);
    if (above) {
      at -= above.count;
      above.cell.unshift(...rows.splice(at, above.count).flat(2));
    }
    const below = findName(rows, at, 1);
    if (below) below.cell.push(...rows.splice(at + 1, below.count).flat(2));
  }
  return rows;
}

/** Finds a name's lines above or below its row. They are nearer to one another than to the rows around them. */
function findName(rows: readonly Block[][], at: number, step: 1 | -1): { cell: Block; count: number } | undefined {
  const row = rows[at]!;
  const [line] = rows[at + step]?.[0] ?? [];
  const [cell, another] = row.filter((block) => line && isMet(line, block[0]!));
  if (row.length === 1 || !line || !cell || another) return undefined;
  // In a CV, a date stands beside the company, and the texts below that are no long name.
  const hasAmount = row.some(
    (block) => block !== cell && block.some((other) => other.left > line.left && isAmount(other)),
  );
  if (!hasAmount && step > 0) return undefined;
  const nameIn = (index: number) => rows[index]?.find((block) => isMet(line, block[0]!)) ?? rows[index]?.[0];
  const gapBelow = (index: number) =>
    (nameIn(index)?.at(-1)?.y ?? Number.POSITIVE_INFINITY) - (nameIn(index + 1)?.[0]?.y ?? Number.NEGATIVE_INFINITY);
  const gap = (index: number, side: number) => gapBelow(side < 0 ? index - 1 : index);
  const isInside = (index: number) => {
    if (rows[index + step]?.length !== 1) return false;
    const upper = Math.min(index, index + step);
    const [last, next] = [nameIn(upper)!.at(-1)!, nameIn(upper + 1)![0]!];
    const isTitle = isFigure(last.text) && !isFigure(next.text);
    return !isTitle && isNextLine(next, last) && Math.abs(gap(index, step) - gap(at, step)) < SAME_PLACE;
  };
  let end = at;
  while (isInside(end)) end += step;
  // What stands above the first row is the table's title, and below the last one may be a note, with another table after it.
  // Rows and titles of groups stand equally far apart.
  const isEven = Math.abs(gap(end, step) - gap(at, -step)) < SAME_PLACE;
  const isSingle = (rows[end + step]?.length ?? 1) === 1;
  const isOutside = step < 0 ? isSingle && !isEven : isSingle || !isEven;
  // Other cells may come nearer to the next row than the name does.
  const gapOfRows = (upper: number) =>
    Math.min(...(rows[upper] ?? []).map((block) => block.at(-1)!.y)) -
    Math.max(...(rows[upper + 1] ?? []).map(([first]) => first!.y));
  const first = Math.min(at, end);
  // A line may be drawn above the last row, and take space.
  const isLast = step < 0 && hasAmount && rows[at + 1]?.length !== row.length;
  const around = Math.min(
    gapOfRows(isLast ? first - 2 : first - 1),
    gapOfRows(first - 1),
    gapOfRows(Math.max(at, end)),
  );
  // Letters of another font may stand higher than the rest of their row, and so nearer to the title above.
  const raised = step < 0 ? cell[0]!.y - Math.min(...row.map(([first]) => first!.y)) : 0;
  // On a receipt, the name below an amount is that of the next article.
  const isNearer = around >= gap(at, step) + raised + (step < 0 ? SAME_PLACE : SAME_SPACE);
  return end !== at && !isOutside && isNearer ? { cell, count: Math.abs(end - at) } : undefined;
}
