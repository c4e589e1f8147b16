// Operations on the rows of a sheet.
import * as z from "zod/mini";
import { position } from "../../shared/operations.ts";
import { columnName } from "../addresses.ts";
import { insertRows } from "../insert-rows.ts";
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
      const given = rows && planRecords(workbook, sheet, before, left, rows);
      const { records, filled } = given ?? { records: count, filled: new Set<number>() };
      const line = insertRows(workbook, { sheet, from: before, moved: count, records, filled });
      if (!rows || !given) return line;
      given.fill(editing, count);
      const area = putAll(editing, sheet, before, left, rows);
      const letters = given.open.map(columnName).join("、");
      return `${line}${letters && `。${letters} 列的公式照上下行填好`}${tellTextNumbers(workbook, sheet, area, rows)}`;
    },
  }),
];
