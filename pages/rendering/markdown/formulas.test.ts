import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, test } from "vitest";
import { remarkFormulas } from "./formulas.ts";

const findFormulas = (text: string) => {
  const [paragraph] = unified().use(remarkParse).use(remarkFormulas).parse(text).children;
  const parts = paragraph?.type === "paragraph" ? paragraph.children : [];
  return parts.flatMap((part) => (part.type === "inlineMath" ? [part.value] : []));
};

test.each([
  ["花了 $5，而 $x^2$ 是公式", ["x^2"]],
  ["$$ a + b $$2", ["a + b"]],
  ["the $n$th of $k$ is $i+1$", ["n", "k", "i+1"]],
  ["$E=mc^2$，$\\alpha$，$O(n \\log n)$，$f(x)$", ["E=mc^2", "\\alpha", "O(n \\log n)", "f(x)"]],
  ["$[0, 1)$ 上 $y = kx + b$，$\\triangle ABC$ 中 $AB$", ["[0, 1)", "y = kx + b", "\\triangle ABC", "AB"]],
  ["$\\text{利润} = 5$、$x_{ij}$、$p < 0.05$、$100\\%$", ["\\text{利润} = 5", "x_{ij}", "p < 0.05", "100\\%"]],
  ["$|x+5| < 3$、$|a| + \\|b\\|$、$P(A|B)$", ["|x+5| < 3", "|a| + \\|b\\|", "P(A|B)"]],
  ["$ \\frac{a}{b} $ 和 $ x $ 等于 $ \\text{利润} $", ["\\frac{a}{b}", "\\text{利润}"]],
  ["$AB\\perp CD$，$mg\\sin\\theta$", ["AB\\perp CD", "mg\\sin\\theta"]],
  ["$Precision = \\frac{TP}{TP+FP}$", ["Precision = \\frac{TP}{TP+FP}"]],
])("finds the formulas in %s", (text, formulas) => expect(findFormulas(text)).toEqual(formulas));

test.each([
  "从 $5 涨到 $10，从$5涨到$10，付了 $5，见 `$price`",
  "$ 5 or $ 6，$ 5 < $ 10，5 $ or 6 $，100 $ - 200 $，5 $ + 6 $ = 11 $，$ 1 = 7.1 元，$ 2",
  "5 $ < 10 $，5 $ × 3 = 15 $，5 $ + 10 = 15 $，if ( $ a > $ b )，甲店（$$）和乙店（$$）",
  "用 $ 匹配行尾，用 ^a 匹配 a 开头的行，而 $ 前面不能有它。Missing $ inserted: x_1 is outside $ signs.",
  "$a | $b | $c，a$|b$|c$，^foo$|^bar$",
  "=SUM($B$2:$B$9)+VLOOKUP($A2,$D:$E,2)",
  // biome-ignore lint/suspicious/noTemplateCurlyInString: shell syntax
  "变量$a和$b，$HOME/bin:$PATH，$PATH:$(pwd)，${A}/${B}，${A}${B}",
  "$x==$y && $x == $(id)，$a->b($c)，$a[$i]，$HOME\\bin;$(x)",
  "$('#a').val($('#b'))，$key$，共享 C$ 和 D$，100$-200$，ADMIN$,IPC$",
])("finds no formula in %s", (text) => expect(findFormulas(text)).toEqual([]));
