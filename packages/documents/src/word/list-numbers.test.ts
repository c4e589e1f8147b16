import { expect, test } from "vitest";
import { formatNumber } from "./list-numbers.ts";

test.each([
  [3, "chineseCounting", "三"],
  [10, "chineseCountingThousand", "十"],
  [21, "chineseCounting", "二十一"],
  [105, "chineseCounting", "一百零五"],
  [4, "upperRoman", "IV"],
  [28, "lowerLetter", "bb"],
])("Word's own number %i in the format %s is %s", (number, format, text) => {
  expect(formatNumber(number, format)).toBe(text);
});
