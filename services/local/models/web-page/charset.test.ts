import { expect, test } from "vitest";
import { decodePage } from "./charset.ts";

/** "周报的" in GBK. */
const gbk = Buffer.from([0xd6, 0xdc, 0xb1, 0xa8, 0xb5, 0xc4]);

test.each([
  [
    "the page's own, behind that of a script",
    '<script charset="utf-8" src="a.js"></script><meta charset="gbk">',
    gbk,
    "",
  ],
  [
    "far down",
    `<style>${" ".repeat(9000)}</style><meta http-equiv="content-type" content="text/html; charset=gb2312">`,
    gbk,
    "",
  ],
  ["a byte order mark", '\ufeff<meta charset="gbk">', Buffer.from("周报的"), "text/html; charset=gbk"],
  ["the server's", '<meta charset="gbk">', Buffer.from("周报的"), "text/html; charset=utf-8"],
  ["none, in UTF-8", "", Buffer.from("周报的"), "text/html"],
  ["none, in GBK", "", gbk, "text/html"],
  ["none, in Big5", "", Buffer.from([0xa9, 0x50, 0xb3, 0xf8, 0xaa, 0xba]), "text/html"],
])("the character set is %s", (_, head, text, type) => {
  expect(decodePage(Buffer.concat([Buffer.from(head), text]), type)).toMatch(/周[报報]的$/);
});
