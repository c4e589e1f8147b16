import { expect, test } from "vitest";
import { cutText, headOf, tailOf } from "./cut-text.ts";

test("a text is never cut within an emoji", () => {
  expect([headOf("好👍好", 2), headOf("好👍好", 3), headOf("好👍好", 9)]).toEqual(["好", "好👍", "好👍好"]);
  expect([tailOf("好👍好", 2), tailOf("好👍好", 3), tailOf("好👍好", 0)]).toEqual(["好", "👍好", ""]);
  expect([cutText("好👍好", 2), cutText("好👍好", 4)]).toEqual(["好…", "好👍好"]);
});
