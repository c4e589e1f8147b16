import { expect, test } from "vitest";
import { NAMESPACES } from "../xml.ts";
import { Sheet } from "./sheet.ts";

const sheetWith = (columns: string) =>
  new Sheet("表", "sheet1.xml", `<worksheet xmlns="${NAMESPACES.x}">${columns}<sheetData/></worksheet>`);

test("a column gets a width of its own, in whatever order columns are asked for", () => {
  const sheet = sheetWith('<cols><col min="2" max="6" width="20"/><col min="9" max="9" width="5"/></cols>');
  for (const [column, width] of [
    [4, 7],
    [9, 8],
    [1, 3],
    [4, 6],
    [12, 4],
  ] as const)
    sheet.setWidth(column, width);
  const widths = [12, 3, 4, 1, 5, 9, 7].map((column) => sheet.width(column));
  expect(widths).toEqual([4, 20, 6, 3, 20, 8, 8.43]);
});

test("a sheet may have as many columns as Excel allows", () => {
  const sheet = sheetWith("");
  for (const width of [10, 12]) for (let column = 1; column <= 16_384; column++) sheet.setWidth(column, width);
  expect(sheet.width(1) + sheet.width(16_384)).toBe(24);
});
