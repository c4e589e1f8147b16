// Operations that draw charts.
import * as z from "zod/mini";
import { addChart } from "../chart.ts";
import { header, operation, text } from "./operation.ts";

export const chartOperations = [
  operation("chart", {
    fields: {
      from: text,
      type: z.enum(["column", "bar", "line", "pie"]),
      labels: text,
      values: z.array(text).check(z.minLength(1)),
      title: z.optional(text),
      sheet: z.optional(text),
      at: z.optional(text),
      header,
    },
    needs: "results",
    changesValues: false,
    apply(editing, wish) {
      const { line, finish } = addChart(editing.workbook, wish);
      editing.later(finish);
      return line;
    },
  }),
];
