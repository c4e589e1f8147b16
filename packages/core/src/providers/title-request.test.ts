import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ModelServer, startModelServer } from "../../../../services/local/models/model-server.ts";
import { resolveTitleBaseUrl } from "./base-urls.ts";
import { getAdapter } from "./registry.ts";
import { fetchTitle } from "./title-request.ts";

let server: ModelServer;

beforeEach(async () => {
  server = await startModelServer();
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
});

afterEach(async () => {
  vi.restoreAllMocks();
  await server.close();
});

const ask = (provider: string, timeoutMs?: number) => {
  const adapter = getAdapter(provider);
  const baseUrl = resolveTitleBaseUrl({ provider, officialCloud: {}, baseUrl: `${server.url}/gateway/v1` });
  const request = adapter.buildTitleRequest({ baseUrl, apiKey: "vlm_1234567890", modelId: "m", prompt: "Name it" });
  return fetchTitle(request, adapter, undefined, timeoutMs);
};

test.each([
  ["anthropic-compatible", "/gateway/v1/messages"],
  ["openai", "/gateway/v1/chat/completions"],
  ["openai-responses", "/gateway/v1/responses"],
])("an official channel of the provider %s gives a title", async (provider, path) => {
  server.push({ text: "A title" });
  expect(await ask(provider)).toBe("A title");
  expect(server.requests[0]).toMatchObject({ path, body: { model: "m" } });
  expect(server.requests[0]!.body.stream).toBeUndefined();
});

test("without an answer there is no title, and no key in the log", async () => {
  server.push({ status: 401, body: "bad key vlm_1234567890" }, { cut: true }, { hang: true });
  // The one with a limit comes last: on a busy machine it ends before the server has used up its answer.
  expect([await ask("openai"), await ask("openai"), await ask("openai", 50)]).toEqual([null, null, null]);
  const lines = vi.mocked(console.warn).mock.calls;
  expect(JSON.stringify(lines)).toContain("bad key [REDACTED]");
});

test.each<[string, unknown, string | null]>([
  ["anthropic", { content: [{ type: "thinking", thinking: "Let me see.\n- A title\n" }] }, "A title"],
  ["anthropic", { content: [] }, null],
  ["openai", { choices: [{ finish_reason: "length", message: { content: "A ti" } }] }, null],
  ["openai-responses", { output: [{ content: [{ type: "refusal", refusal: "No" }] }] }, "No"],
  [
    "google",
    { candidates: [{ content: { parts: [{ text: "Hm", thought: true }, { text: " A title" }] } }] },
    "A title",
  ],
  ["openai", null, null],
])("%s: the title in %o is %s", (provider, body, title) => {
  expect(getAdapter(provider).parseTitleResponse(body)).toBe(title);
});

test("a title request switches thinking off where the provider allows it", () => {
  const thinking = (provider: string, modelId: string) => {
    const input = { baseUrl: "https://a.test", apiKey: "k", modelId, prompt: "p" };
    return JSON.parse(getAdapter(provider).buildTitleRequest(input).body).thinking;
  };
  expect(thinking("anthropic", "claude-mythos-preview")).toBeUndefined();
  expect(thinking("anthropic", "claude-opus-4-7")).toEqual({ type: "disabled" });
  expect(thinking("openai", "deepseek-v4-pro")).toEqual({ type: "disabled" });
});
