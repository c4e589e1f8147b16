import { expect, test } from "vitest";
import type { OfferedModel } from "./model-offer.ts";
import { sayCutOff, withoutAnswerLimit } from "./own-servers.ts";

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

test("where little room is known, a work must fit as a whole, and of a chat only the question", () => {
  const isCut = (instructions: number, question: number) => {
    const contents = ["word ".repeat(instructions), "word ".repeat(6000), "Yes.", "word ".repeat(question)];
    const messages = contents.map((content, index) => ({ role: ["system", "user", "assistant"][index % 3], content }));
    return sayCutOff("host", { messages }, 7000, 8192) !== undefined;
  };
  expect([isCut(500, 500), isCut(500, 8000), isCut(5000, 500)]).toEqual([false, true, true]);
});

test("a question that has room is asked again without a limit for its answer, where the protocol needs none", () => {
  const said =
    "This model's maximum context length is 32768 tokens. However, you requested 16000 output tokens and your prompt contains at least 16769 input tokens.";
  const mend = (protocol: string) =>
    withoutAnswerLimit({ catalog: { protocol, loads_slowly: true } } as OfferedModel, { max_tokens: 16_000 }, said);
  expect([mend("openai"), mend("anthropic")]).toEqual([{}, undefined]);
});
