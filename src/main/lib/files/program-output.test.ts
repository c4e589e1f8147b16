import { expect, test } from "vitest";
import { readOutput } from "./program-output.ts";

/** "名称: 以太网" in GBK. */
const NAME = [0xc3, 0xfb, 0xb3, 0xc6, 0x3a, 0x20, 0xd2, 0xd4, 0xcc, 0xab, 0xcd, 0xf8];

test("GBK and UTF-8 are read line by line, also when a piece ends in the middle of a character", () => {
  const bytes = Buffer.concat([
    Buffer.from("第一行\r\n"),
    Buffer.from([...NAME, 0x0a]),
    Buffer.from("进度 50%\r完成 ✓"),
  ]);
  for (const size of [1, 2, 5, 1000]) {
    let text = "";
    const output = readOutput((utf8) => (text += utf8.toString()));
    for (let start = 0; start < bytes.length; start += size) output.write(bytes.subarray(start, start + size));
    output.end();
    expect(text).toBe("第一行\r\n名称: 以太网\n进度 50%\r完成 ✓");
  }
  const seen: string[] = [];
  readOutput((utf8) => seen.push(utf8.toString())).write(Buffer.from("Continue? "));
  expect(seen).toEqual(["Continue? "]);
});
