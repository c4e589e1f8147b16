import { expect, test } from "vitest";
import { raisedText } from "./raised-text.ts";

test("a raised number isn't part of the number before it", () => {
  const raised = ["8", "-6", "2+", "n", "th", "[1]", "TM"].map(raisedText);
  expect(raised).toEqual(["^8", "^-6", "^2+", "^n", "th", "[1]", "TM"]);
});
