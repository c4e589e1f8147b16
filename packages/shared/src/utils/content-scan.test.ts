import { expect, test } from "vitest";
import { parseContentError, scanContent } from "./content-scan.ts";

const scan = (payload: unknown, ...terms: string[]) => scanContent(payload, { version: 3, terms });
const spans = (payload: unknown, ...terms: string[]) =>
  scan(payload, ...terms).hits.map(({ start, end, term_id }) => [start, end, term_id]);

test.each([
  ["the longest term wins", "xabcx", ["ab", "abc"], [[1, 4, 1]]],
  [
    "matches don't overlap",
    "abab",
    ["ab"],
    [
      [0, 2, 0],
      [2, 4, 0],
    ],
  ],
  ["letter case is ignored, and the first equal term is named", "say Word", ["", "WORD", "word"], [[4, 8, 1]]],
  ["a longer term that breaks off leaves the shorter one", "abcd", ["ab", "abcx"], [[0, 2, 0]]],
  ["characters of patterns are plain text", "a.b axb", ["a.b"], [[0, 3, 0]]],
  ["a letter that grows when folded doesn't shift positions", "İß词", ["词"], [[2, 3, 0]]],
  ["only empty terms", "text", ["", ""], []],
])("%s", (_, text, terms, expected) => {
  expect(spans(text, ...terms)).toEqual(expected);
});

test("reports the places of the first matches, names before their values, and counts all of them", () => {
  expect(scan({ list: ["ok", { bad: "so bad" }] }, "bad")).toEqual({
    version: 3,
    total: 2,
    hits: [
      { path: ["list", 1, "bad"], start: 0, end: 3, key: true, term_id: 0 },
      { path: ["list", 1, "bad"], start: 3, end: 6, key: false, term_id: 0 },
    ],
  });
  const many = scan("x".repeat(30), "x");
  expect([many.hits.length, many.total]).toEqual([20, 30]);
});

test("signatures and image data aren't searched, but only where they are expected", () => {
  const block = (value: unknown) => ({ messages: [{ content: [value] }] });
  const image = (media_type: string) => block({ type: "image", source: { type: "base64", media_type, data: "bad" } });
  const payloads: [unknown, number][] = [
    [block({ type: "thinking", thinking: "fine", signature: "bad", thinkingSignature: "bad" }), 0],
    [block({ type: "redacted_thinking", data: "bad" }), 0],
    [image("image/png"), 0],
    [image("application/pdf"), 1],
    [block({ type: "text", signature: "bad" }), 1],
    [block({ type: "tool_use", input: { type: "thinking", signature: "bad" } }), 1],
    [{ type: "thinking", signature: "bad" }, 1],
    [{ source: { type: "base64", media_type: "image/png", data: "bad" } }, 1],
  ];
  expect(payloads.map(([payload]) => scan(payload, "bad").total)).toEqual(payloads.map(([, total]) => total));
});

test("the error record of a refused request is found in its text", () => {
  const review = { version: 1, hits: [], total: 1 };
  const refusal = { code: "MODEL_CONTENT_REVIEW_REQUIRED", retryable: false, content_review: review };
  const tag = "\n[pi-error-meta status=422 code=MODEL_CONTENT_REVIEW_REQUIRED]";
  expect(parseContentError(JSON.stringify({ error: refusal }) + tag)).toEqual(refusal);
  expect(parseContentError('422 {"code":"MODEL_UPSTREAM_AUTH_FAILED"} {x}')).toEqual({
    code: "MODEL_UPSTREAM_AUTH_FAILED",
  });
  const unrelated = [
    "no record",
    "} {",
    "{ not json }",
    `{"id":1} ${JSON.stringify(refusal)}`,
    '{"error":"MODEL_UPSTREAM_AUTH_FAILED"}',
    '{"code":"OTHER"}',
  ];
  expect(unrelated.map(parseContentError)).toEqual(unrelated.map(() => undefined));
});
