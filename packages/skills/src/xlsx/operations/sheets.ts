// Operations on whole sheets.
import { isMarkupTable, parseMarkupTable } from "@velmora/documents/markup-table.ts";
import { percentFormat, readMoment, readNumber } from "@velmora/documents/workbook/values.ts";
import * as z from "zod/mini";
import { readText } from "../../shared/files.ts";
import { parseCsv } from "../csv.ts";
import { sumsWithout } from "../formula-places.ts";
import { nameSome } from "../insert-rows.ts";
import { deleteSheet, hideSheet, renameSheet } from "../structure.ts";
import { findTable } from "../table.ts";
import { dressTable } from "../table-look.ts";
import { operation, type Scalar, scalar, text } from "./operation.ts";
import { putAll, tellTextNumbers } from "./writing.ts";

export const sheetOperations = [
  operation("addSheet", {
    fields: {
      name: text,
      rows: z.optional(z.array(z.array(scalar))),
      csv: z.optional(text),
      total: z.optional(z.boolean()),
    },
    needs: "nothing",
    changesValues: true,
    apply(editing, { name, rows = [], csv, total }) {
      const { workbook } = editing;
      const others = sumsWithout(workbook, name);
      const content = csv === undefined ? rows : csvRows(csv);
      const sheet = workbook.addSheet(name);
      if (content.length === 0) return `新建空工作表“${name}”`;
      const whole = putAll(editing, sheet, 1, 1, content);
      // Data from a file may have a title above the column names, and a total below.
      const table = csv === undefined ? undefined : findTable(workbook, sheet);
      const area = table ? { ...sheet.used!, top: table.header } : whole;
      const count = table ? table.last - table.first + 1 : content.length - (total ? 2 : 1);
      editing.later(() => dressTable(workbook, sheet, area, total));
      const missed = others.length > 0 ? `。注意：${nameSome(others)} 跨表汇总，不含这张新表，要在公式里加上它` : "";
      const notes = missed + tellTextNumbers(workbook, sheet, whole, content);
      return `新建工作表“${name}”：${count} 行数据${notes}`;
    },
  }),
  operation("renameSheet", {
    fields: { sheet: text, name: text },
    needs: "settled",
    changesValues: true,
    apply: ({ workbook }, { sheet, name }) => renameSheet(workbook, workbook.sheet(sheet), name),
  }),
  operation("hideSheet", {
    fields: { sheet: text, hidden: z.optional(z.boolean()) },
    needs: "nothing",
    changesValues: false,
    apply: ({ workbook }, { sheet, hidden = true }) => hideSheet(workbook, workbook.sheet(sheet), hidden),
  }),
  operation("deleteSheet", {
    fields: { sheet: text, keepResults: z.optional(z.boolean()) },
    needs: "settled",
    changesValues: true,
    apply: ({ workbook }, { sheet, keepResults = false }) => deleteSheet(workbook, workbook.sheet(sheet), keepResults),
  }),
];

function csvRows(file: string): Scalar[][] {
  const content = readText(file);
  const rows = isMarkupTable(content) ? parseMarkupTable(content) : parseCsv(content);
  return rows.map((row, index) =>
    row.map((field) => {
      if (index === 0 || !field.trim()) return field.trim() || null;
      if (readMoment(field) || percentFormat(field)) return field;
      // In data from a file, texts that look like formulas must stay texts.
      return readNumber(field) ?? `'${field}`;
    }),
  );
}
