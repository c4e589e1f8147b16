// Operations on the rows of a sheet.
import { columnName } from "@velmora/documents/workbook/addresses.ts";
import * as z from "zod/mini";
import { position } from "../../shared/operations.ts";
import { insertRows } from "../insert-rows.ts";
import { isEmptyRow } from "../new-records.ts";
import { operation, scalar, text } from "./operation.ts";
import { planRecords } from "./records.ts";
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
      // People often leave an empty row above the total. New rows below it aren't connected with the data.
      const isApart = isEmptyRow(sheet, before - 1) && !isEmptyRow(sheet, before - 2);
      const given = rows && planRecords(workbook, sheet, before, left, rows);
      const { records, filled } = given ?? { records: count, filled: new Set<number>() };
      const line = insertRows(workbook, { sheet, from: before, moved: count, records, filled });
      if (!rows || !given) return line;
      given.fill(editing, count);
      const area = putAll(editing, sheet, before, left, rows);
      const letters = given.open.map(columnName).join("、");
      const notes = [
        letters && `。${letters} 列的公式照上下行填好`,
        isApart ? `。注意：第 ${before - 1} 行是空行，新行没有接着上面的数据；要接着，before 写 ${before - 1}` : "",
        tellTextNumbers(workbook, sheet, area, rows),
      ];
      return line + notes.join("");
    },
  }),
];
