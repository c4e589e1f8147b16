import { expect, it } from "vitest";
import { createBlockCutter } from "./markdown-blocks.ts";
import { cutSections } from "./markdown-sections.ts";

const textsOf = (text: string) => cutSections(text).map((section) => section.text);

/** Each piece contains empty lines that don't end its block. */
const PIECES = [
  "一段文字。\n\n**重要**的另一段",
  "1. 一\n\n2. 二\n\n   还是二\n\n- 点\n\n  ```\n  a\n\n  b\n  ```",
  "```ts\nlet a;\n\nlet b;\n\n\n~~~\n```",
  "$$\na\n\nb\n$$",
  "> 引用\n\n> 又一段",
  "<!-- 一句 -->\n\n    缩进\n\n    代码\n\n| a |\n| - |\n| b |",
];

it("splits a long text only between blocks, and a growing text in the same way as the complete one", () => {
  const text = Array.from({ length: 600 }, (_, index) => PIECES[index % PIECES.length]).join("\n\n");
  const sections = textsOf(text);
  expect(sections.length).toBeGreaterThan(2);
  expect(Math.max(...sections.map(({ length }) => length))).toBeLessThan(10_000);
  expect(sections.flatMap((section) => createBlockCutter()(section))).toEqual(createBlockCutter()(text));
  for (let length = text.length - 100; length < text.length; length++) {
    expect(sections.slice(0, -1)).toEqual(expect.arrayContaining(textsOf(text.slice(0, length)).slice(0, -1)));
  }
});

it("splits long lists and paragraphs between lines, but not paragraphs that only look like lists", () => {
  const list = (item: (number: number) => string) =>
    Array.from({ length: 3000 }, (_, index) => item(index + 1)).join("\n");
  const bullets = list((number) => (number % 9 === 0 ? "  - 内项" : `- 第 ${number} 项`));
  const numbers = list((number) => `${number}. 一项`);
  const log = list((number) => `${number} 号机器已启动`);
  for (const text of [bullets, `前文\n${numbers}`, log]) {
    const sections = cutSections(text);
    expect(sections.length).toBeGreaterThan(2);
    expect(sections.slice(1).every(({ goesOn }) => goesOn)).toBe(true);
    expect(textsOf(text).join("\n")).toBe(text);
  }
  for (const text of [`前文\n${numbers.slice(numbers.indexOf("2."))}`, list(() => "1. 每一项都是一")]) {
    expect(textsOf(text)).toEqual([text]);
  }
});

it("doesn't split HTML and code that continue after empty lines", () => {
  const lines = "一行\n\n".repeat(10_000);
  for (const text of [`<pre>\n${lines}</pre>`, `前文\n\n\`\`\`\n${lines}`, `${lines}- [^1]: 脚注`]) {
    expect(textsOf(text)).toEqual([text]);
  }
});
