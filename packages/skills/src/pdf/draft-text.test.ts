import { expect, test } from "vitest";
import { findContents, findRepeated } from "./draft-repeated.ts";
import { type Line, showParts } from "./draft-text.ts";

type Look = Partial<Line["place"] & Pick<Line, "page" | "column" | "row">>;

/** It takes the whole width, from 72 to 520, unless it's told otherwise. */
const line = (text: string, y: number, { page = 1, column = "whole", row, ...look }: Look = {}): Line => ({
  ...{ text, page, column, row, shortest: 400 },
  place: { text, y, left: 72, right: 520, size: 12, ...look } as Line["place"],
});
/** What is usual on the page: lines of 12 points that are 16 apart. */
const body = Array.from({ length: 8 }, (_, index) =>
  line("words of a long paragraph that fill the line", 800 - index * 16),
);
const show = (...lines: Line[]) =>
  showParts([...body, line("end.", 672, { right: 100 }), ...lines], new Map())
    .trim()
    .split("\n\n")
    .slice(1);

const PART = "words that go on";
test.each<[string, string, Look, string, Look, boolean]>([
  ["a full line", PART, {}, "to the next", {}, true],
  ["a line in which the next word had room", PART, { right: 400 }, "to", {}, false],
  ["a line before a wide gap", PART, {}, "next", { y: 600 }, false],
  ["a sentence before a small gap", "end.", {}, "Next", { y: 619 }, false],
  ["a line before the same gap", PART, {}, "next", { y: 619 }, true],
  ["a line before smaller letters", PART, {}, "next", { size: 10 }, false],
  ["a line before an item", PART, {}, "2. next", {}, false],
  ["a sentence before a clause", "end.", {}, "1.2 The buyer pays, and the seller delivers.", {}, false],
  ["a line before an amount", "a length of", {}, "1.2 metres, and so on.", {}, true],
  ["a field before another", "Name: Li", {}, "Phone: 1", {}, false],
  ["a line before one to fill in", PART, {}, "________", {}, false],
  ["a date at the right", "1 May 2026", { left: 400 }, "next", {}, false],
  ["a line before an indented one", PART, {}, "Next", { left: 96 }, false],
  ["an item before its indented second line", "1. first", {}, "and more", { left: 96 }, true],
  ["an indented sentence before another", "One sentence.", { left: 96 }, "Next", { left: 96 }, false],
  ["a line before the next column", PART, { column: "left" }, "next", { column: "right", y: 800, left: 300 }, true],
  ["a line at the end of a page", PART, {}, "next", { page: 2, y: 800 }, true],
])("%s", (_, first, look, next, other, isOne) => {
  expect(show(line(first, 640, look), line(next, 624, other))).toHaveLength(isOne ? 1 : 2);
});

const words = "甲乙丙丁".repeat(11);
test.each<[string, Look, string]>([
  ["第一章 总则", {}, "## 第一章 总则"],
  ["二、范围", {}, "## 二、范围"],
  ["（三）期限", {}, "### （三）期限"],
  ["第四条 价款", {}, "### 第四条 价款"],
  ["1.2 Rent", {}, "### 1.2 Rent"],
  ["1.2.3 Rent", {}, "#### 1.2.3 Rent"],
  ["二、范围如下。", {}, "二、范围如下。"],
  ["二、范围", { right: 520 }, "二、范围"],
  [`二、${words}`, {}, `二、${words}`],
  ["Rent", { size: 18 }, "## Rent"],
  ["Rent,", { size: 18 }, "Rent,"],
  [words, { size: 18 }, words],
  ["2026", { size: 18 }, "2026"],
  ["Rent", { size: 13 }, "Rent"],
  ["附则", {}, "#### 附则"],
])("“%s” with %j becomes “%s”", (text, look, shown) => {
  const named = new Map([["附则", 3]]);
  const lines = [...body, line("end.", 672, { right: 100 }), line(text, 600, { right: 300, ...look })];
  expect(showParts(lines, named).trim().split("\n\n").at(-1)).toBe(shown);
});

test.each([
  ["centred", { left: 200, right: 400 }, { left: 220, right: 380 }, 1],
  ["full", {}, { right: 200 }, 1],
  ["short", { right: 300 }, { right: 200 }, 2],
])("large letters in two lines, of which the first is %s", (_, first, next, count) => {
  const lines = [line("Rent", 640, { size: 18, ...first }), line("of shops", 618, { size: 18, ...next })];
  expect(show(...lines)).toHaveLength(count);
});

test("a heading with a number isn't the title", () => {
  const titled = (text: string) => showParts([line(text, 816, { size: 18 }), ...body], new Map()).split(" ")[0];
  expect(["Rent", "1. Rent", "1.1 Rent"].map(titled)).toEqual(["#", "##", "##"]);
});

test("words that were parted at the end of a line are whole, but keep a hyphen of their own", () => {
  const parted = [line("A manip-", 640), line("ulation of self-", 624), line("tests is no manipulation.", 608)];
  expect(show(...parted)).toEqual(["A manipulation of self-tests is no manipulation."]);
});

test("the words below a picture are its caption", () => {
  const picture = { page: 1, address: "1.png", y: 700, share: 50 };
  const below = (text: string) => showParts([...body, picture, line(text, 640)], new Map()).split("\n\n").length;
  expect(["图 1 价格", "Figure 2", "图书馆"].map(below)).toEqual([2, 2, 3]);
});

const shop = (table: number, page: number, ...rows: string[]) =>
  rows.map((text, at) => line(text, 700 - at * 16, { page, row: { table, cells: text.split(" ") } }));
const note = line("1 In crowns.", 90, { size: 8 });
test.each<[string, Line[], number]>([
  ["with the same head", [...shop(1, 1, "Shop Rent", "Oslo 1"), note, ...shop(2, 2, "Shop Rent", "Bodo 2")], 1],
  ["without a head", [...shop(1, 1, "Shop Rent", "Oslo 1"), ...shop(2, 2, "Bodo 2")], 1],
  ["without a head, behind a note", [...shop(1, 1, "Shop Rent", "Oslo 1"), note, ...shop(2, 2, "Town Staff")], 2],
  [
    "without a column that has no name",
    [
      ...[
        ["Shop", "", "Rent"],
        ["Oslo", "north", "1"],
      ].map((cells, at) => line(cells.join(" "), 700 - at * 16, { row: { table: 1, cells } })),
      ...shop(2, 2, "Shop Rent", "Bodo 2"),
    ],
    1,
  ],
  ["with more columns", [...shop(1, 1, "Shop Rent", "Oslo 1"), ...shop(2, 2, "Bodo 2 3")], 2],
  ["on the same page", [...shop(1, 1, "Shop Rent", "Oslo 1"), ...shop(2, 1, "Shop Rent", "Bodo 2")], 2],
])("a table on the next page %s", (_, tables, count) => {
  expect(showParts([...body, ...tables], new Map()).match(/---\s\|\n/g)).toHaveLength(count);
});

/** Each text stands on the page of its number. */
const pages = (y: number, look: Look, ...texts: string[]) =>
  texts.map((text, at) => ({ ...line(text, y, { ...look, page: at + 1 }), isAtEdge: true }));
test.each<[string, Line[], number]>([
  ["the name of the document", pages(810, {}, "Report", "Report", "Report"), 3],
  ["numbers that grow", pages(30, {}, "- 4 -", "- 5 -"), 2],
  ["numbers that don't", pages(30, {}, "4", "9"), 0],
  ["numbers beside a chapter", pages(810, {}, "Rent\u3000\u30001", "Staff\u3000\u30002"), 2],
  ["numbered attachments", pages(780, {}, "附件1", "附件2", "附件3"), 0],
  ["large letters", pages(780, { size: 20 }, "Results", "Results", "Results"), 0],
  ["long numbers", pages(780, {}, "4012341", "4012342", "4012343"), 0],
  ["a heading where others have their text", pages(780, {}, "Rent", "Rent", "Rent", "a", "b", "c", "d"), 0],
])("of what pages have at their edge, %s", (_, found, count) => {
  expect(findRepeated([...body, ...found], found.length)).toHaveLength(count);
});

test("contents are found with the depths of their headings, but no entry that leads nowhere", () => {
  const entries = [line("Contents", 780), line("Rent ...... 2", 760), line("Oslo …… 3", 744, { left: 96 })];
  const found = findContents([
    ...entries,
    line("Lost ...... 4", 728),
    line("Rent", 700, { page: 2 }),
    line("Oslo", 600, { page: 2 }),
  ]);
  expect(found).toEqual({
    lines: entries,
    depths: new Map([
      ["Rent", 1],
      ["Oslo", 2],
    ]),
  });
});
