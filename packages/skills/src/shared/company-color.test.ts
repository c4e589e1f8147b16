import { expect, test } from "vitest";
import { PLAIN_STYLE } from "../pptx/style.ts";
import { inColor, OWN_SCHEME } from "./company-color.ts";
import { COLORS } from "./design.ts";

test.each([
  ["a strong colour stays as it is", "#c8102e", "FFFFFF", "C8102E"],
  ["a light one becomes dark enough for white paper", "FFD100", "FFFFFF", /^[6-9].{5}$/],
  ["a dark one becomes light enough for dark slides", "#0A2A66", "0E1726", /^[6-9].{5}$/],
])("%s", (_, color, paper, expected) => {
  expect(inColor(COLORS.accent, color, { ...OWN_SCHEME, paper })).toEqual(
    typeof expected === "string" ? expected : expect.stringMatching(expected),
  );
});

test("with a company's colour, no part of a deck has the program's own colours", () => {
  const dressed = JSON.stringify(inColor(PLAIN_STYLE, "#C8102E"));
  expect(dressed).not.toMatch(new RegExp(`${COLORS.accent}|${COLORS.soft}|${COLORS.highlight}`));
});

test("an invalid colour is refused", () => {
  expect(() => inColor({}, "公司红")).toThrow("#C8102E");
});
