import { expect, test } from "vitest";
import { placeCells } from "./joined-cells.ts";

/** Each cell is its text, with the number of columns and rows. */
const place = (...rows: [text: string, columns?: number, rows?: number][][]) =>
  placeCells(rows, ([, columns = 1, height = 1]) => ({ columns, rows: height })).map((line) =>
    line.map((cell) => (typeof cell === "string" ? { left: "", above: "〃" }[cell] : cell[0])).join("|"),
  );

test("what a cell reaches over keeps its place, and a width without cells below it adds no columns", () => {
  expect(
    place(
      [["九月", 99]],
      [
        ["科室", 1, 2],
        ["人数", 2],
        ["备注", 1, 2],
      ],
      [["男"], ["女"]],
      [["内科", 1, 0], ["1"], ["2", 2]],
      [["3"]],
    ),
  ).toEqual(["九月|||", "科室|人数||备注", "〃|男|女|〃", "内科|1|2|", "〃|3||"]);
});
