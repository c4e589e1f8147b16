import { expect, test } from "vitest";
import { asksToGoOn } from "./go-on.ts";

test("only a message that says nothing else asks to go on", () => {
  const asking = ["继续", "请继续", "继续吧。", " 请接着做 ", "Go on!"];
  const saying = ["继续写第三章", "请继续用这个模板", "不继续", "继续吗？"];
  expect([...asking, ...saying].filter(asksToGoOn)).toEqual(asking);
});
