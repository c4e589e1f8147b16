import { expect, onTestFinished, test, vi } from "vitest";
import { workbookParts, zipOf } from "../../../../src/main/lib/files/test-documents.ts";
import { OfficePackage } from "../office-package.ts";
import { readSheets } from "./shown-sheets.ts";

/** A row of a file that was saved on December 1, 2026. */
const row = (number: number, ...cells: [formula: string, stored: number][]) =>
  `<row r="${number}">${cells.map(([formula, stored], at) => `<c r="${"ABC"[at]}${number}">${formula && `<f>${formula}</f>`}<v>${stored}</v></c>`).join("")}</row>`;

test.each([
  ["today", "TODAY()", 46357, "46391"],
  ["a sum that is the same each day", "SUM(A2:A9)", 99, "99"],
  ["a whole column that is the same each day", "SUM(A:A)-A1", 99, "99"],
  ["a sum of what changes further below", "SUM(B2:B9)", 4, "-268"],
  ["a count of what has ended further below", "COUNTIF(A2:A9,&quot;&lt;&quot;&amp;TODAY())", 4, "8"],
  ["a cell further below", "B9*10", 40, "-300"],
])("the beginning of a long list tells %s", async (_, formula, stored, expected) => {
  vi.setSystemTime(new Date(2027, 0, 4, 9));
  onTestFinished(() => void vi.useRealTimers());
  const records = Array.from({ length: 8 }, (_, at) => row(at + 2, ["", 46354 + at], [`A${at + 2}-TODAY()`, at - 3]));
  const file = zipOf(workbookParts([row(1, ["", 0], [formula, stored]) + records.join("")]));
  using book = await OfficePackage.open(file);
  const [sheet] = await readSheets(book, 1);
  const shown: string[][] = [];
  for await (const { texts } of sheet!.rows()) shown.push(texts);
  // More may be asked for than was announced.
  expect([shown[0]![1], shown[1]![1], shown.at(-1)![1], shown.length]).toEqual([expected, "-37", "-30", 9]);
});

test("a long list with today above its records is read to its end", async () => {
  const records = Array.from({ length: 500 }, (_, at) => row(at + 2, ["", at]));
  using book = await OfficePackage.open(zipOf(workbookParts([row(1, ["TODAY()", 1]) + records.join("")])));
  const [sheet] = await readSheets(book);
  const shown: string[] = [];
  for await (const { texts } of sheet!.rows()) shown.push(texts.join());
  expect(Number(shown[0])).toBeGreaterThan(46_000);
  expect(shown.slice(1)).toEqual(records.map((_, at) => String(at)));
});
