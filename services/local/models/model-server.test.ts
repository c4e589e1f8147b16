import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { ModelProtocol } from "./model-protocols.ts";
import { type ModelServer, startModelServer } from "./model-server.ts";
import { askModel, question } from "./test-model-client.ts";

let server: ModelServer;
beforeEach(async () => {
  server = await startModelServer();
});
afterEach(() => server.close());

const PATHS: [ModelProtocol, string][] = [
  ["anthropic", "/v1/messages"],
  ["openai", "/v1/chat/completions"],
  ["openai-responses", "/v1/responses"],
];

const ask = (protocol: ModelProtocol) => askModel({ protocol, baseUrl: `${server.url}/v1` }, question("hi"));

async function askWhole(path: string) {
  const reply = await fetch(server.url + path, { method: "POST", body: JSON.stringify({ model: "m1" }) });
  return { status: reply.status, body: JSON.parse(await reply.text()) };
}

describe.each(PATHS)("%s", (protocol, path) => {
  test("streams thinking, text, tool calls and usage as the agent loop reads them", async () => {
    const usage = { input: 7, output: 5, cacheRead: 3 };
    const tools = [{ id: "c1", name: "read", args: { path: "a b.txt" } }, { name: "ls" }];
    server.push({ thinking: ["Let me ", "see"], text: ["你", "好"], tools, usage });
    const answer = await ask(protocol);
    expect(answer.errorMessage).toBeUndefined();
    expect(answer.content).toMatchObject([
      { type: "thinking", thinking: "Let me see" },
      { type: "text", text: "你好" },
      { type: "toolCall", id: expect.stringContaining("c1"), name: "read", arguments: { path: "a b.txt" } },
      { type: "toolCall", name: "ls", arguments: {} },
    ]);
    expect(answer.stopReason).toBe("toolUse");
    expect(answer.usage).toMatchObject(usage);
    expect(server.requests[0]).toMatchObject({
      path: expect.stringContaining(path),
      body: { model: "m1", stream: true },
      closedEarly: false,
    });
  });

  test("gives the same in one piece", async () => {
    server.push({ thinking: "hm", text: ["a", "b"], tools: [{ name: "ls" }], usage: { input: 7, cacheRead: 3 } });
    const { status, body } = await askWhole(path);
    expect(status).toBe(200);
    const text = JSON.stringify(body);
    for (const part of ['"hm"', '"ab"', '"ls"', protocol === "anthropic" ? '"input_tokens":7' : '_tokens":10']) {
      expect(text).toContain(part);
    }
  });

  test("faults reach the client as such", async () => {
    server.push({ text: "half", cut: true }, { text: "half", error: { message: "too busy" } }, { stop: "length" });
    expect(await ask(protocol)).toMatchObject({ stopReason: "error" });
    expect(await ask(protocol)).toMatchObject({ stopReason: "error", errorMessage: expect.stringContaining("busy") });
    expect(await ask(protocol)).toMatchObject({ stopReason: "length" });
    server.push({ status: 429, headers: { "retry-after": "3" } });
    expect((await askWhole(path)).status).toBe(429);
  });
});

test("a request beyond the script, or one that a step refuses to answer, is told why", async () => {
  expect(await askWhole("/v1/messages")).toMatchObject({ status: 400, body: { error: { type: expect.any(String) } } });
  server.push(() => {
    throw new Error("not what I expected");
  });
  expect((await askWhole("/v1/messages")).body.error.message).toBe("not what I expected");
});

test("a client that leaves a hanging answer is noted", async () => {
  server.push({ text: "…", hang: true });
  const leave = new AbortController();
  const answer = askModel({ protocol: "openai", baseUrl: server.url, signal: leave.signal }, question("hi"));
  await expect.poll(() => server.requests.length).toBe(1);
  leave.abort();
  expect((await answer).stopReason).toBe("aborted");
  await expect.poll(() => server.requests[0]?.closedEarly).toBe(true);
});
