import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, it } from "vitest";
import { createBlockCutter, MARKDOWN_GRAMMAR, readCode } from "./markdown-blocks.ts";

const REPLY = `# 标题
第一段
===
  - 一

    二
  - 三
懒行

1. a
   \`\`\`js
   let x = 1;

   \`\`\`
> 引用
> | a | b |
> | - | - |

前文
| a | b |
| --- | --- |
| 1 | 2 |

$$
x
$$
~~~
没有结束

 的代码`;

it("splits a growing text in the same way as the complete one", () => {
  const growing = createBlockCutter();
  for (let length = 1; length <= REPLY.length; length++) {
    const text = REPLY.slice(0, length);
    expect(growing(text)).toEqual(createBlockCutter()(text));
  }
  expect(growing(REPLY).length).toBe(9);
});

it.each([
  "文字：\n```ts title\na\n\n  ```` \n\n- 一\n```\nb\n``\n```\n后文",
  "- 一\n  ```\n  a\n  ```\n~~~a`b\n```\n ~~~~\n\n```a`b\n\n```\n```\n\n```",
  "<pre>\n```\na\n```\n</pre>\n\n```\nb",
  "$$\n```\na\n$$\n\n```\nb\r\n```\r\nc",
  "| a |\n| - |\n```\nb\n    ```\n```",
  " ```js\na\n```\n\n```\nb\n",
])("recognises the same code as the parser: %j", (text) => {
  const parsed = unified().use(remarkParse).use(MARKDOWN_GRAMMAR).parse(text);
  const blocks = createBlockCutter()(text);
  const sources = parsed.children.map(({ position }) => text.slice(position!.start.offset, position!.end.offset));
  expect(blocks.map((block) => block.trimStart())).toEqual(sources);
  const codes = parsed.children.map((node) => (node.type === "code" ? node.value : undefined));
  for (const [index, block] of blocks.entries()) {
    const known = readCode(block);
    if (known) expect(known.code).toBe(codes[index]);
  }
});

it("keeps the strings of finished blocks, and starts again for a different text", () => {
  const cut = createBlockCutter();
  const before = cut("a\n\nb\n\nc");
  expect(cut("a\n\nb\n\ncd\n\ne")).toEqual(["a", "b", "cd", "e"]);
  expect(cut("x\n\nb")).toEqual(["x", "b"]);
  expect(before).toEqual(["a", "b", "c"]);
});

it("doesn't split a text whose blocks refer to each other", () => {
  for (const text of ["看[这里][1]。\n\n后文\n\n> [1]: https://a.cn", "注[^1]\n\n- [^1]: 脚注"]) {
    expect(createBlockCutter()(text)).toEqual([text]);
  }
});
