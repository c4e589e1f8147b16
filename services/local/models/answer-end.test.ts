import { expect, test } from "vitest";
import { checkEnd } from "./answer-end.ts";

const chunk = (delta: object, finish_reason: string | null = null, more: object = {}) =>
  `data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason }], ...more })}\n\n`;
const TEXT = chunk({ content: "你好" });
const DONE = "data: [DONE]\n\n";

/** In pieces, as a network may cut it. */
async function* piecesOf(answer: string) {
  const bytes = Buffer.from(answer);
  for (let at = 0; at < bytes.length; at += 7) yield bytes.subarray(at, at + 7);
}

async function pass(answer: string, judge = (_end: { readTokens: number }): string | undefined => undefined) {
  const parts: Uint8Array[] = [];
  for await (const part of checkEnd(piecesOf(answer), judge)) parts.push(part);
  return Buffer.concat(parts).toString();
}

test.each([
  ["with its reason", TEXT + chunk({}, "stop") + DONE],
  ["without the last line", TEXT + chunk({}, "stop")],
  ["after a text about that end", chunk({ content: "最后是 data: [DONE]" }) + chunk({}, "stop") + DONE],
  ["with its last line in another form", `${TEXT}${chunk({}, "stop")}data:[DONE]\n\n`],
  ["with an error", `${TEXT}data: {"error":{"message":"no"}}\n\n`],
])("an answer that ends %s stays the same", async (_what, answer) => {
  expect(await pass(answer)).toBe(answer);
});

test("an answer without a reason is whole if it says that it is done", async () => {
  expect(await pass(TEXT + DONE)).toMatch(/"finish_reason":"stop".*\n\ndata: \[DONE\]\n\n$/);
  expect(await pass(`${TEXT}data:[DONE]\n\n`)).toContain('"finish_reason":"stop"');
  expect(await pass(chunk({ tool_calls: [{ index: 0 }] }) + DONE)).toContain('"finish_reason":"tool_calls"');
  await expect(pass(TEXT)).rejects.toThrow("broken off");
});

test("the end can be replaced by an error, depending on what the server has read", async () => {
  const usage = { usage: { prompt_tokens: 4096, prompt_tokens_details: { cached_tokens: 4 } } };
  const answer = TEXT + chunk({}, "stop", usage) + DONE;
  expect(await pass(answer, ({ readTokens }) => `read ${readTokens}`)).toMatch(/"usage".*\n\nread 4100$/);
});
