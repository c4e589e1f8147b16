import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, test } from "vitest";
import { remarkFormulas } from "./formulas.ts";

test.each([
  ["从 $5 涨到 $10", []],
  ["从$5涨到$10", []],
  ["花了 $5，而 $x^2$ 是公式", ["x^2"]],
  ["付了 $5，见 `$price`", []],
  ["$$ a + b $$2", ["a + b"]],
])("prices keep their dollar signs: %s", (text, formulas) => {
  const [paragraph] = unified().use(remarkParse).use(remarkFormulas).parse(text).children;
  const parts = paragraph?.type === "paragraph" ? paragraph.children : [];
  expect(parts.flatMap((part) => (part.type === "inlineMath" ? [part.value] : []))).toEqual(formulas);
});
