// Puts the lines of a PDF's page together to blocks, which are paragraphs or cells, and these to rows.
import { INDENT, MOST_LINES_OF_CELL, NEXT_LINE, SAME_LINE, SAME_SIZE, WRAPPED } from "./limits.ts";
import { isAmount, isFigure, isMet, type Line, leftOf, middleOf, rightOf, YEAR } from "./span.ts";

/** Lines that stand closely below one another: a paragraph, or a cell of a table. */
export type Block = Line[];

/** Puts the lines of each paragraph and each cell together. */
export function linesToBlocks(lines: readonly Line[]): Block[] {
  const blocks: Block[] = [];
  for (const [index, line] of lines.entries()) {
    const last = blocks.at(-1)?.at(-1);
    if (last && isPartOfCell(lines, index, last, blocks)) blocks.at(-1)!.push(line);
    else blocks.push([line]);
  }
  return blocks;
}

/** Words below an amount and small print begin another text, unless the row above them goes on. */
function isPartOfCell(lines: readonly Line[], index: number, above: Line, blocks: readonly Block[]): boolean {
  const line = lines[index]!;
  const isSmall = line.size < above.size && !isNextLine(line, above);
  if (!isNextLine(isSmall ? { ...line, size: above.size } : line, above)) return false;
  const isBelowAmount = isFigure(above.text) && !isFigure(line.text) && line.left < above.left;
  if (!isSmall && !isBelowAmount) return true;
  if (isFigure(above.text) && isOnDashboard([above, line], blocks)) return false;
  let end = index + 1;
  while (lines[end] && isNextLine(lines[end]!, lines[end - 1]!)) end++;
  const next = lines[end];
  if (!next || next.left < above.right || (isSmall && !isAmount(next))) return false;
  const [height, space] = [middleOf(next), next.size * SAME_LINE];
  return height > middleOf(isSmall ? line : lines[end - 1]!) + space && height < middleOf(above) + space;
}

/** There, figures stand beside one another with their names below them. In a table, another cell comes first. */
function isOnDashboard(figure: Block, blocks: readonly Block[]): boolean {
  const before = blocks.at(-2);
  if (!before || !isBeside(before, figure)) return true;
  const other = blocks.at(-3)?.at(-1);
  return other !== undefined && isFigure(other.text) && isMet(other, before[0]!) && other.y > before[0]!.y;
}

/** Whether a line goes on with the text above it. */
export function isNextLine(line: Line, above: Line): boolean {
  const [small, large] = [Math.min(line.size, above.size), Math.max(line.size, above.size)];
  const drop = (above.y - line.y) / large;
  const isBelow =
    drop >= SAME_LINE &&
    drop <= NEXT_LINE &&
    isMet(line, above) &&
    middleOf(line) > (above.floor ?? Number.NEGATIVE_INFINITY);
  return isBelow && large < small * SAME_SIZE && isAligned(line, above);
}

/** What follows a table directly, such as a list, isn't a part of its last cell. A paragraph may begin further right. */
function isAligned(line: Line, above: Line): boolean {
  const [left, right] = [line.left - above.left, line.right - above.right];
  return Math.abs(left) < line.size * INDENT || Math.min(Math.abs(right), Math.abs(left + right) / 2) < line.size;
}

/** Puts the blocks that stand beside one another into rows. */
export function blocksToRows(blocks: readonly Block[]): Block[][] {
  const rows: Block[][] = [];
  for (const block of blocks) {
    const row = rows.at(-1);
    const [first] = row ?? [];
    // There may be a paragraph or a title directly above the first cell, also a wider one.
    const above = row?.length === 1 ? countAbove(first!, block) : 0;
    if (above > 0 && isBeside(first!.slice(above), block)) {
      rows.splice(-1, 1, [first!.slice(0, above)], [first!.slice(above), block]);
    } else if (row && isBeside(row.at(-1)!, block)) {
      row.push(block);
    } else rows.push([block]);
  }
  return rows.flatMap(partRow);
}

/** Counts the lines above a row's first cell. It has one line itself or, in a CV, several with the date beside the first. */
function countAbove(block: Block, next: Block): number {
  const above = block.filter(({ y }) => y >= topOf(next)).length;
  const below = block.filter(({ y, size }) => y + size <= bottomOf(next)).length;
  const isDated = YEAR.test(next[0]!.text) && above > below && above < block.length;
  return above === block.length - 1 || isDated ? above : 0;
}

const topOf = (block: Block) => block[0]!.y + block[0]!.size;
const bottomOf = (block: Block) => block.at(-1)!.y;

function isBeside(block: Block, next: Block): boolean {
  if ([block, next].some((column) => column.length > MOST_LINES_OF_CELL && isWrapped(column))) return false;
  const isRight = leftOf(next) >= rightOf(block) - next[0]!.size * SAME_LINE;
  return isRight && topOf(next) > bottomOf(block) && topOf(block) > bottomOf(next);
}

/** Some programs write a table column by column: then the lines of one height are its rows. */
export function partRow(row: Block[]): Block[][] {
  const [first] = row;
  // Figures below one another are no text that was wrapped.
  const figures = row.find((block) => block.length > 2 && block.every(({ text }) => isFigure(text)));
  const beside = (block: Block, { y, size }: Line) => block.filter((line) => Math.abs(line.y - y) < size * SAME_LINE);
  if (figures || row.some(hasColumns)) {
    const heights = row
      .flat()
      .toSorted((one, other) => other.y - one.y)
      .filter((line, index, all) => index === 0 || beside([all[index - 1]!], line).length === 0);
    return heights.map((line) => row.map((block) => beside(block, line)).filter(({ length }) => length > 0));
  }
  const isAligned = row.every(
    (block) =>
      block.length === first!.length &&
      block.every(({ y, size }, at) => Math.abs(y - first![at]!.y) < size * SAME_LINE),
  );
  if (row.length === 1 || first!.length === 1 || !isAligned || row.every(isWrapped)) return [row];
  return first!.map((_, at) => row.map((block) => [block[at]!]));
}

/** Whether texts in the same frame stand beside one another, as in forms. Wide spaces begin at any place. */
function hasColumns(block: Block): boolean {
  const beside = block.filter(
    (line, index) => index > 0 && Math.abs(line.y - block[index - 1]!.y) < line.size * SAME_LINE,
  );
  return beside.some((line, index) =>
    beside.slice(0, index).some(({ left }) => Math.abs(left - line.left) < line.size),
  );
}

/** Whether the lines were wrapped because there was no more space. */
export function isWrapped(block: Block): boolean {
  const width = rightOf(block) - leftOf(block);
  const full = block.slice(0, -1).filter(({ left, right }) => right - left > width * WRAPPED.filled);
  return width > block[0]!.size * WRAPPED.width && full.length >= (block.length - 1) * WRAPPED.filled;
}

/** Whether the texts go up again, as in a chart. */
export const isDrawing = (block: Block) =>
  block.some(({ y, size }, index) => index > 0 && y > block[index - 1]!.y + size);
