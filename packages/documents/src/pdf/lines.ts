// Puts the pieces of text on a page of a PDF together, as people read them: lines one below another, and the rows of a table
// with a tab between their cells, also where a cell has several lines or none.
import { type Block, blocksToRows, isDrawing, isWrapped, linesToBlocks, partRow } from "./blocks.ts";
import { type FramedCell, findTables, joinLevels, joinUprights, type Rule } from "./cells.ts";
import { toReadable } from "./characters.ts";
import { joinMet, putInColumns } from "./columns.ts";
import { placeLateCells } from "./late-cells.ts";
import { MOST_FLOORS, MOST_LINES_OF_CELL } from "./limits.ts";
import { joinNames } from "./names.ts";
import { addFloor, joinPieces, piecesToLines, type TextPiece } from "./pieces.ts";
import { joinCell } from "./span.ts";
import { rowsToTables, tableToLines } from "./tables.ts";
import type { TaggedTable } from "./tagged.ts";

/** Gets the rows of each table, which may be marked. `isFramed` tells whether lines are drawn around its cells. */
export type ShowRows = (rows: string[], isFramed: boolean) => string[];

/**
 * The pieces come in the order in which the page's program wrote them, which is nearly always the order of reading. The
 * rules are the lines that the page draws, and the tags name the cells of tables.
 */
export function layOutPage(
  pieces: readonly TextPiece[],
  rules: readonly Rule[] = [],
  tags: readonly TaggedTable[] = [],
  show: ShowRows = (rows) => rows,
): string {
  const { tables, texts } = findTables(
    pieces.filter(({ isSlanted }) => !isSlanted),
    rules,
    tags,
  );
  const drawn = rules.length > MOST_FLOORS ? [] : rules;
  const [floors, uprights] = [joinLevels(drawn), joinUprights(drawn)];
  const shown = texts.flatMap((text, index) => [
    layOutTexts(text, floors, uprights, show),
    ...show(showFramed(tables[index] ?? []), true),
  ]);
  // A watermark often says the same many times.
  const slanted = new Set(pieces.flatMap(({ str, isSlanted }) => (isSlanted ? [str] : [])));
  return toReadable([...shown, ...slanted].filter(Boolean).join("\n"));
}

/** Shows a table whose cells are known. */
function showFramed(table: readonly FramedCell[][]): string[] {
  const rows = table.flatMap((row) => {
    const blocks = row.map(({ pieces }) => joinPieces(pieces));
    // Columns of a paper can have lines between them, and drawings have texts at any place.
    if (
      blocks.filter((block) => block.length > MOST_LINES_OF_CELL && isWrapped(block)).length > 1 ||
      blocks.some(isDrawing)
    )
      return row.map(({ box, pieces }) => [{ ...box, text: layOutTexts(pieces), words: [] }]);
    const boxOf = (part: Block) => row[blocks.findIndex((block) => block.includes(part[0]!))]!.box;
    return partRow(blocks).map((parts) => parts.map((part) => ({ ...joinCell(part), ...boxOf(part), words: [] })));
  });
  return putInColumns(rows, joinMet(rows));
}

/** Where nothing but their places tells what belongs together. */
function layOutTexts(
  pieces: readonly TextPiece[],
  rules: readonly Rule[] = [],
  uprights: readonly Rule[] = [],
  show: ShowRows = (rows) => rows,
): string {
  const lines = piecesToLines(pieces, uprights).map((line) => addFloor(line, rules));
  const rows = joinNames(blocksToRows(linesToBlocks(placeLateCells(lines))));
  const shown = rowsToTables(rows).flatMap((range) =>
    range[0]!.length > 1 ? show(tableToLines(range), false) : tableToLines(range),
  );
  // A first cell may be empty.
  return shown.join("\n").replace(/^\s*\n|\s+$/g, "");
}
