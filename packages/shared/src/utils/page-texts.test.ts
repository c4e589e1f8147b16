import { expect, test } from "vitest";
import { placeCells, raisedText } from "./page-texts.ts";

const cell = (columns = 1, rows = 1) => ({ columns, rows });

test("what a cell reaches over keeps its place, and a cell can't widen its table", () => {
  const title = [cell(99)];
  const head = [cell(1, 2), cell(2)];
  expect(placeCells([title, head, [cell(), cell()], [cell(), cell(), cell()]])).toEqual([
    [0, "left", "left"],
    [0, 1, "left"],
    ["above", 0, 1],
    [0, 1, 2],
  ]);
  expect(placeCells([[cell(2, 0), cell()], [cell()], [cell()]])).toEqual([
    [0, 1],
    ["above", 0],
    ["above", 0],
  ]);
});

test("a raised number isn't part of the number before it", () => {
  expect(["8", "-6", "2+", "n", "th", "[1]", "TM"].map(raisedText)).toEqual([
    "^8",
    "^-6",
    "^2+",
    "^n",
    "th",
    "[1]",
    "TM",
  ]);
});
