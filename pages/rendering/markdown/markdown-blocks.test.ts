import { expect, it } from "vitest";
import { createBlockCutter } from "./markdown-blocks.ts";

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

it("cuts a text that grows just as it cuts the whole", () => {
  const growing = createBlockCutter();
  for (let length = 1; length <= REPLY.length; length++) {
    const text = REPLY.slice(0, length);
    expect(growing(text)).toEqual(createBlockCutter()(text));
  }
  expect(growing(REPLY).length).toBe(9);
});

it("keeps the finished blocks themselves, and starts anew with another text", () => {
  const cut = createBlockCutter();
  const before = cut("a\n\nb\n\nc");
  expect(cut("a\n\nb\n\ncd\n\ne")).toEqual(["a", "b", "cd", "e"]);
  expect(cut("x\n\nb")).toEqual(["x", "b"]);
  expect(before).toEqual(["a", "b", "c"]);
});

it("leaves texts whole whose blocks refer to each other", () => {
  for (const text of ["看[这里][1]。\n\n后文\n\n[1]: https://a.cn", "注[^1]\n\n- [^1]: 脚注"]) {
    expect(createBlockCutter()(text)).toEqual([text]);
  }
});
