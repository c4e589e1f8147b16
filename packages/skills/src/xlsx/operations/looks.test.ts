import { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { attribute, child, childElements } from "@velmora/documents/xml.ts";
import { expect, test } from "vitest";
import { blankWorkbook } from "../blank.ts";
import { changeWorkbook } from "../edit.ts";

test("a cell that was marked loses its colour with fill: none", () => {
  const workbook = new Workbook(blankWorkbook());
  const mark = (range: string, fill: string) => ({ op: "format" as const, sheet: "表", range, fill });
  changeWorkbook(workbook, [
    { op: "addSheet", name: "表", rows: [["项目"], ["甲"]] },
    mark("A2", "#fff2cc"),
    mark("A2", "none"),
  ]);
  const saved = new Workbook(workbook.save());
  const styles = saved.file.xml("xl/styles.xml").documentElement!;
  const look = childElements(child(styles, "x:cellXfs"))[saved.sheet("表").cell(2, 1)?.style ?? 0];
  const fill = childElements(child(styles, "x:fills"))[Number(attribute(look, "fillId"))];
  expect(attribute(child(fill, "x:patternFill"), "patternType")).toBe("none");
});
