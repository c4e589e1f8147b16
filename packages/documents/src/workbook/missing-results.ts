// Works out formulas that nobody has calculated yet: programs that write workbooks leave that to Excel.
import { attribute, child } from "../xml.ts";
import { hasResult } from "./cell-value.ts";
import { Book, type Place } from "./engine/book.ts";
import { Calculation, Unknown } from "./engine/calculation.ts";
import type { Workbook } from "./workbook.ts";

export function addResults(workbook: Workbook): void {
  const formulas = workbook.sheets.flatMap(({ rows }) =>
    [...rows.values()].flatMap(({ cells }) => [...cells.values()].filter((cell) => cell.formula)),
  );
  // Some write 0 for each of them, and have Excel calculate when it opens the file.
  const asksForResults = /^(1|true)$/.test(attribute(child(workbook.root, "x:calcPr"), "fullCalcOnLoad") ?? "");
  if (asksForResults && formulas.every(({ value, type }) => value === "0" && !type))
    for (const cell of formulas) delete cell.value;
  if (formulas.every(hasResult)) return;
  const calculation = new Calculation(new Book(workbook), { fromStored: true });
  for (const [index, sheet] of workbook.sheets.entries()) {
    // From top to bottom, so that each finds what it needs.
    for (const [row, { cells }] of sheet.rows) {
      for (const [column, cell] of cells) {
        const place: Place = { sheet: index, row, column };
        if (hasResult(cell) || !calculation.isCalculated(place)) continue;
        const result = calculation.result(place);
        workbook.setResult(cell, result instanceof Unknown ? undefined : (result ?? undefined));
        sheet.touch();
      }
    }
  }
}
