import { expect, test } from "vitest";
import { parseRtf } from "./rtf-text.ts";

/** GBK for 中文. */
const GBK = "\\'d6\\'d0\\'ce\\'c4";

test.each([
  ["paragraphs and cells", "{\\rtf1 one\\par \\trowd two\\cell three\\row four}", "one\ntwo\tthree\nfour"],
  [
    "cells with several lines, and empty ones",
    "\\trowd\\pard\\intbl a\\par b\\cell\\pard\\intbl\\cell c\\cell\\row\\trowd\\pard\\intbl\\cell\\cell 9\\cell\\row\\pard end",
    "a / b\t\tc\n\t\t9\nend",
  ],
  [
    "joined cells, with the others in their columns",
    "\\trowd\\cellx900\\cellx1800\\cellx2700\\pard\\intbl a{\\footnote\\pard 1}\\cell b\\tab b\\cell c\\cell\\row\\trowd\\cellx1800\\clvmrg\\cellx2700\\pard\\intbl d\\cell\\cell\\row\\pard end",
    "a1\tb b\tc\nd\t\t（同上）\nend",
  ],
  ["spaces and line breaks", "a   b \\par\\par\\par\\par  c\r\nd", "a b\n\ncd"],
  [
    "groups without text",
    "{\\fonttbl{\\f0 Arial;}}{\\*\\generator Word;}{\\field{\\*\\fldinst LINK}{\\fldrslt shown}} end",
    "shown end",
  ],
  ["escapes", "\\{a\\}\\\\\\~\\-\\'e9", "{a}\\~-é"],
  ["signs that have names", "\\ldblquote a\\rdblquote  1\\endash 2", "“a” 1–2"],
  ["Unicode with a substitute", "\\u20320?\\u22909\\'3f!", "你好!"],
  ["Unicode without a substitute", "\\uc0\\u20320 a\\u-10179 \\u-8704 ", "你a😀"],
  [
    "a character set of the font",
    `{\\fonttbl{\\f0\\fcharset0 A;}{\\f1\\fcharset134 S;}}{\\f1 ${GBK}}\\f0\\'e9`,
    "中文é",
  ],
  ["a character set of the document", `{\\rtf1\\ansi\\ansicpg936{\\fonttbl{\\f0\\fcharset1 A;}}\\f0 ${GBK}}`, "中文"],
  ["characters whose second byte is a letter", "{\\ansicpg936 \\'81A\\'b5\\\\}", "丄礬"],
  ["no character set at all", GBK, "ÖÐÎÄ"],
])("%s", (_name, source, text) => {
  expect(parseRtf(source)).toBe(text);
});
