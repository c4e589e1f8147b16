import { expect, test } from "vitest";
import { sayCutOff } from "./own-servers.ts";

test("a server that only counts what is new to it isn't taken for one that has dropped the beginning", () => {
  const question = { role: "user", content: "word ".repeat(20_000) };
  const call = { role: "assistant", content: null, tool_calls: [{ id: "1" }] };
  const result = (words: number) => ({ role: "tool", tool_call_id: "1", content: "word ".repeat(words) });
  const isCut = (readTokens: number, ...messages: object[]) =>
    sayCutOff("host", { messages }, readTokens) !== undefined;
  expect(isCut(4000, question, call, result(3200))).toBe(false);
  expect(isCut(4000, question, call, result(10))).toBe(true);
  expect(isCut(4000, question)).toBe(true);
});

test("a question that fills the context of an installed Ollama was cut off, even if it isn't much longer", () => {
  const messages = [{ role: "user", content: "word ".repeat(8000) }];
  expect([4095, 4096].map((readTokens) => sayCutOff("host", { messages }, readTokens) !== undefined)).toEqual([
    false,
    true,
  ]);
});
