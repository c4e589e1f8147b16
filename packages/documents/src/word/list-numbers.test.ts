import { expect, test } from "vitest";
import { countLists, formatNumber, type ListLevel } from "./list-numbers.ts";

test.each([
  [3, "chineseCounting", "三"],
  [10, "chineseCountingThousand", "十"],
  [21, "chineseCounting", "二十一"],
  [105, "chineseCounting", "一百零五"],
  // The Civil Code has so many articles.
  [1260, "chineseCountingThousand", "一千二百六十"],
  [10, "chineseLegalSimplified", "壹拾"],
  [4, "upperRoman", "IV"],
  [28, "lowerLetter", "bb"],
])("Word's own number %i in the format %s is %s", (number, format, text) => {
  expect(formatNumber(number, format)).toBe(text);
});

test("a level in digits keeps its zeros, as in “Section 1.01”", () => {
  const level = { start: 1, isInDigits: true };
  const article = { ...level, format: "upperRoman", text: "Article %1." };
  const section = { ...level, format: "decimalZero", text: "Section %1.%2" };
  expect(countLists()("list", "use", [article, section])).toBe("Section 1.01");
});

test("a level that is left out counts, and one may go on below the next paragraph of a higher one", () => {
  const levelsOf = (restartsBelow?: number): ListLevel[] =>
    ["%1", "%1.%2", "%1.%2.%3"].map((text, index) => ({
      ...{ start: 1, format: "decimal", text, isInDigits: false },
      restartsBelow: index === 2 ? restartsBelow : undefined,
    }));
  const numbers = (restartsBelow?: number) => {
    const count = countLists();
    const levels = levelsOf(restartsBelow);
    return [0, 2, 1, 2, 2, 0, 1, 2].map((level) => count("list", "use", levels.slice(0, level + 1)));
  };
  expect(numbers()).toEqual(["1", "1.1.1", "1.2", "1.2.1", "1.2.2", "2", "2.1", "2.1.1"]);
  expect(numbers(1)).toEqual(["1", "1.1.1", "1.2", "1.2.2", "1.2.3", "2", "2.1", "2.1.1"]);
});
