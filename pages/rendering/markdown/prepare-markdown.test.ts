import { expect, it } from "vitest";
import { showSigns } from "./plain-signs.ts";
import { prepareMarkdown } from "./prepare-markdown.ts";

const lines = (...all: string[]) => all.join("\n");

it("turns LaTeX delimiters into dollar signs, and leaves code alone", () => {
  const prepare = (text: string) => showSigns(prepareMarkdown(text));
  expect(prepare("\\( a \\) \\[b\\] `\\(c\\)`")).toBe("$a$\n$$\nb\n$$\n`\\(c\\)`");
  const code = "```sh\nsed 's/\\(a\\)/$&$$/'\n```";
  expect(prepare(`${code}\n\\(x\\)`)).toBe(`${code}\n$x$`);
});

it.each([
  ["a formula on one line", "和 $$x$$ 相等", lines("和", "$$", "x", "$$", "相等")],
  ["two lines in brackets", "\\[a\n+b\\]\n后文", lines("$$", "a", "+b", "$$", "后文")],
  ["an opening right behind a word", "得到$$\nx\n$$\n后文", lines("得到", "$$", "x", "$$", "后文")],
  ["two on one line", "$$a$$ 或 $$b$$", lines("$$", "a", "$$", "或", "$$", "b", "$$")],
  ["a list item", "- 先 $$x$$ 再", lines("- 先", "  $$", "  x", "  $$", "  再")],
  ["a formula that is the list item", "1. \\[a\nb\\]", lines("1. $$", "   a", "   b", "   $$")],
  ["a quote", "> 先 $$x\n> y$$", lines("> 先", "> $$", "> x", "> y", "> $$")],
  ["bold around it", "**$$x$$**", lines("$$", "x", "$$")],
  ["a dash behind it", "$$x$$ - 如上", lines("$$", "x", "$$", "\\- 如上")],
])("gives %s its own lines", (_what, text, prepared) => {
  expect(prepareMarkdown(text)).toBe(prepared);
  expect(prepareMarkdown(prepared)).toBe(prepared);
});

it.each([
  ["a table", "| a | b |\n| --- | --- |\n| $$x$$ | 1 |"],
  ["code", "`$$x$$` 和\n\n~~~sh\necho $$ $$\n~~~\n\n````md\n```\n$$x$$\n```\n````"],
  ["code whose end hasn't come yet", "看：\n\n```sh\necho $$ \\(a\\) $$"],
  ["small formulas side by side", "$a$$b$ 和 $c$"],
  ["signs that only look like a pair", "进程号是 $$ 。\n\n下一段又写 $$ 。"],
])("leaves %s as it is", (_what, text) => expect(prepareMarkdown(text)).toBe(text));

it.each([
  ["[周报](本周 周报.docx)", "[周报](<本周 周报.docx>)"],
  [
    "![图](/home/lin/我的 资料/图 (1).png) 和 [包](旧 稿.zip)",
    "![图](</home/lin/我的 资料/图 (1).png>) 和 [包](<旧 稿.zip>)",
  ],
  ['[网](https://a.com/x y.pdf) [题](a.md "一 b.md") [注](见 3.2) `[a](b c.md)`', undefined],
])("lets a link lead to a file with blanks in its name: %s", (text, prepared = text) => {
  expect(prepareMarkdown(text)).toBe(prepared);
});

it("hides the marks of automations", () => {
  expect(prepareMarkdown("a<!--X_AUTOMATION: {\n}-->b <!-- c -->")).toBe("ab <!-- c -->");
});
