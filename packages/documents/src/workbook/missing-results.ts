// Works out formulas that nobody has calculated yet: programs that write workbooks leave that to Excel.
import { attribute, child } from "../xml.ts";
import { hasResult } from "./cell-value.ts";
import type { Cell } from "./cells.ts";
import { Book, type Place } from "./engine/book.ts";
import { Calculation, Unknown } from "./engine/calculation.ts";
import type { Workbook } from "./workbook.ts";

export function addResults(workbook: Workbook): void {
  const formulas = formulasOf(workbook);
  dropFalseZeros(workbook, formulas);
  if (formulas.every(hasResult)) return;
  const calculation = new Calculation(new Book(workbook), { fromStored: true });
  for (const [index, sheet] of workbook.sheets.entries()) {
    // Calculated from top to bottom, because formulas mostly refer to cells above.
    for (const [row, { cells }] of sheet.rows)
      for (const [column, cell] of cells) workOut(workbook, calculation, cell, { sheet: index, row, column });
  }
}

/** Returns a function that calculates single cells. For readers that only show a part of the workbook. */
export function cellsWithResults(workbook: Workbook): (sheet: string, row: number, column: number) => Cell | undefined {
  dropFalseZeros(workbook, formulasOf(workbook));
  const calculation = new Calculation(new Book(workbook), { fromStored: true });
  return (name, row, column) => {
    const sheet = workbook.sheets.findIndex((candidate) => candidate.name === name);
    const cell = workbook.sheets[sheet]?.cell(row, column);
    if (cell) workOut(workbook, calculation, cell, { sheet, row, column });
    return cell;
  };
}

function workOut(workbook: Workbook, calculation: Calculation, cell: Cell, place: Place): void {
  if (hasResult(cell) || !calculation.isCalculated(place)) return;
  const result = calculation.result(place);
  workbook.setResult(cell, result instanceof Unknown ? undefined : (result ?? undefined));
  workbook.sheets[place.sheet]!.touch();
}

function formulasOf({ sheets }: Workbook): Cell[] {
  return sheets.flatMap(({ rows }) =>
    [...rows.values()].flatMap(({ cells }) => [...cells.values()].filter((cell) => cell.formula)),
  );
}

/** Some programs write 0 for each formula, and have Excel calculate when it opens the file. */
function dropFalseZeros(workbook: Workbook, formulas: readonly Cell[]): void {
  const asksForResults = /^(1|true)$/.test(attribute(child(workbook.root, "x:calcPr"), "fullCalcOnLoad") ?? "");
  if (asksForResults && formulas.every(({ value, type }) => value === "0" && !type))
    for (const cell of formulas) delete cell.value;
}
