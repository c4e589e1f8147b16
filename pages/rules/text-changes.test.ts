import { expect, it } from "vitest";
import { followPlace, mergeLines } from "./text-changes.ts";

it.each<[what: string, read: string, now: string, typed: string, merged: string | undefined]>([
  ["changes of neighbouring lines", "a\nb", "A\nb", "a\nB", "A\nB"],
  ["what both add at the same place", "a\n\nb", "a\n\ntheirs\n\nb", "a\n\nmine\n\nb", "a\n\nmine\n\ntheirs\n\nb"],
  ["a new paragraph and an item at the end", "- a", "- a\n- b", "- a\n\nmine", "- a\n- b\n\nmine"],
  ["what both have changed alike", "a\n\nb\n\nc", "A\n\nb\n\nC", "A\n\nB\n\nc", "A\n\nB\n\nC"],
  ["a removed paragraph", "a\n\nb\n\nc\n\nd", "a\n\nc\n\nd", "a\n\nb\n\nc\n\nD", "a\n\nc\n\nD"],
  ["a change in a paragraph that has moved", "a\n\nb\n\nc", "b\n\na\n\nc", "A\n\nb\n\nc", "b\n\nA\n\nc"],
  ["two changes of one line", "a b", "A b", "a B", undefined],
  ["a change in a removed paragraph", "a\n\nb\n\nc", "a\n\nc", "a\n\nB\n\nc", undefined],
])("merges %s, or asks", (_what, read, now, typed, merged) => {
  expect(mergeLines({ read, now, typed })).toBe(merged);
});

it.each([
  ["typed", "A\n\nb her\n\nc\nhers"],
  ["now", "A\n\nb their\n\nc\nhers"],
] as const)("keeps all other changes if %s was chosen for a line", (winner, merged) => {
  const texts = { read: "a\n\nb\n\nc", now: "A\n\nb their\n\nc", typed: "a\n\nb her\n\nc\nhers" };
  expect(mergeLines(texts, winner)).toBe(merged);
});

it.each([
  ["a\n\nb|c", "a\n\nnew\n\nb|c"],
  ["张三说|好", "又一段\n\n欧阳明月说|好"],
  ["a|", "a|\nb"],
  ["a\n|\nb", "a\nnew\n|\nb"],
  ["a\n\nmine|\n\nb", "a\n\nb\n\nmine|"],
  ["a\nb|", "a|"],
  // Empty lines are no reason to take her paragraph for another one.
  ["a\n\nmine|\n\nb\n\nold\n\nc", "a\n\nnew\n\nnewer\n\nmine|\n\nB\n\nc"],
])("follows the place in %j to %j", (before, after) => {
  const [old, now] = [before, after].map((text) => text.replace("|", ""));
  expect(followPlace(old!, now!, before.indexOf("|"))).toBe(after.indexOf("|"));
});
