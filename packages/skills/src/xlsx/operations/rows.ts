// Operations on the rows of a sheet.
import * as z from "zod/mini";
import { position } from "../../shared/operations.ts";
import { columnName } from "../addresses.ts";
import { shownFormula } from "../formulas.ts";
import { formulasAround, insertRows } from "../structure.ts";
import { operation, scalar, text } from "./operation.ts";
import { putAll, tellTextNumbers } from "./writing.ts";

export const rowOperations = [
  operation("insertRows", {
    fields: {
      sheet: text,
      before: position,
      count: z.optional(position),
      rows: z.optional(z.array(z.array(scalar)).check(z.minLength(1))),
    },
    needs: "settled",
    changesValues: true,
    apply(editing, { sheet: name, before, rows, count = rows?.length ?? 1 }) {
      const { workbook } = editing;
      const sheet = workbook.sheet(name);
      const left = sheet.used?.left ?? 1;
      const line = insertRows(workbook, sheet, before, count);
      if (!rows) return line;
      const filled = new Set<string>();
      for (const [column, formulaAt] of formulasAround(sheet, before, count))
        for (const [index, row] of rows.entries()) {
          if ((row[column - left] ?? null) !== null) continue;
          editing.setFormula(sheet, before + index, column, shownFormula(formulaAt(before + index)));
          filled.add(columnName(column));
        }
      const area = putAll(editing, sheet, before, left, rows);
      const formulasFilled = filled.size > 0 ? `。${[...filled].join("、")} 列的公式照上下行填好` : "";
      return `${line}${formulasFilled}${tellTextNumbers(workbook, sheet, area, rows)}`;
    },
  }),
];
