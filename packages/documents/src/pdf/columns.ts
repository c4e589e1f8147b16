// Puts the cells of a table's rows into columns.
import { MOST_ROWS_OF_HEAD, SAME_PLACE } from "./limits.ts";
import { type Cell, isFigure, isMet, type Span, type Word } from "./span.ts";

export function putInColumns(table: readonly Cell[][], columns: readonly Span[]): string[] {
  return table.map((row) => {
    const texts = columns.map(() => "");
    // What has a cell of its own isn't a part of the one before it.
    const free = (cell: Cell) =>
      columns.filter((column) => !row.some((other) => other !== cell && isMet(column, other)));
    for (const cell of row.flatMap((cell) => partCell(cell, free(cell)))) {
      const met = columns.findIndex((column) => isMet(column, cell));
      const place =
        met >= 0
          ? met
          : Math.max(
              columns.findLastIndex(({ left }) => left <= cell.left),
              0,
            );
      texts[place] = [texts[place], cell.text].filter(Boolean).join(" ");
    }
    return texts.join("\t").trimEnd();
  });
}

/** A number at the right of its cell touches the next one, whose text begins where others of its column do. */
export function partFigures(cell: Cell, others: readonly Cell[]): Cell[] {
  const { words } = cell;
  const at = words.findIndex(
    ({ left }, index) =>
      isFigure(words[index - 1]?.text ?? "") &&
      others.some((other) => other !== cell && other.words.some((word) => isStart(word, left))),
  );
  return at < 0 ? [cell] : [joinWords(words.slice(0, at)), ...partFigures(joinWords(words.slice(at)), others)];
}

/** Parts of telephone numbers, and signs such as "%", often stand below one another, too. */
const isStart = (word: Word, left: number) => !word.isInside && Math.abs(word.left - left) < SAME_PLACE;

/** Short cells are read first, because a heading may extend over several columns. */
export function joinMet(table: readonly Cell[][]): Span[] {
  let columns: Span[] = [];
  const cells = table.flat().sort((one, other) => one.right - one.left - (other.right - other.left));
  for (const whole of cells) {
    for (const cell of partCell(whole, columns)) {
      const met = columns.filter((column) => isMet(column, cell));
      const isHeading = () =>
        table.some((row) => row.filter((other) => met.some((column) => isMet(column, other))).length > 1);
      if (met.length > 1 && isHeading()) continue;
      const spans = [...met, cell];
      const left = Math.min(...spans.map((span) => span.left));
      const right = Math.max(...spans.map((span) => span.right));
      columns = [...columns.filter((column) => !met.includes(column)), { left, right }];
    }
  }
  return columns.sort((one, other) => one.left - other.left);
}

export function findColumns(table: readonly Cell[][]): Span[] {
  const columns = joinMet(table);
  // A text in the middle of merged cells, such as "合计", isn't a separate column.
  const kept: Span[] = [];
  for (const [index, column] of columns.entries()) {
    const rows = table.filter((row) => row.some((cell) => isMet(column, cell)));
    // Rows with a long text that only extends into this column aren't counted.
    const own = rows.filter((row) => row.some((cell) => columns.find((other) => isMet(other, cell)) === column));
    const [before, after] = [kept.at(-1), columns[index + 1]];
    const isBetween = before && after && !rows[0]?.some((cell) => isMet(before, cell) || isMet(after, cell));
    if (rows.length === 1 && isBetween) before.right = column.right;
    else if (after && isHeadOf(after, own, column, table)) after.left = column.left;
    else kept.push(column);
  }
  return kept;
}

/** Whether a word or two stand at the left of a column whose figures stand at the right, as workbooks show them. */
function isHeadOf(figures: Span, rows: readonly Cell[][], words: Span, table: readonly Cell[][]): boolean {
  const below = table.flat().filter((cell) => isMet(figures, cell));
  const areWords = rows.every((row) => row.some((cell) => isMet(words, cell) && /\p{L}/u.test(cell.text)));
  // The column may also contain a few words like "合计".
  const areFigures = below.filter(({ text }) => /\d/.test(text)).length * 2 > below.length;
  const isFree = !rows.some((row) => row.some((cell) => isMet(figures, cell)));
  return rows.length <= MOST_ROWS_OF_HEAD && areWords && areFigures && isFree;
}

/** A number at the right of its cell nearly touches the words of the next one. */
function partCell(cell: Cell, columns: readonly Span[]): Cell[] {
  const met = columns.filter((column) => isMet(column, cell)).sort((one, other) => one.left - other.left);
  if (met.length < 2 || cell.words.length < 2) return [cell];
  const parts: Word[][] = met.map(() => []);
  let place = 0;
  for (const word of cell.words) {
    // A word between two columns goes with the one before it.
    const own = met.filter((column) => isMet(column, word));
    if (own.length === 1) place = met.indexOf(own[0]!);
    parts[place]!.push(word);
  }
  if (parts.some((part) => part.length === 0)) return [cell];
  return parts.map(joinWords);
}

export const joinWords = (words: Word[]): Cell => ({
  text: words.map(({ text }) => text).join(" "),
  left: words[0]!.left,
  right: words.at(-1)!.right,
  words,
});
