import type { ProviderStreamEvent, StreamRequestInput } from "@velmora/shared/types/provider-adapter.ts";
import { describe, expect, test } from "vitest";
import { getAdapter } from "./registry.ts";
import { detectThinkingCapability } from "./thinking-capability.ts";

function build(provider: string, modelId: string, changes: Partial<StreamRequestInput<string>> = {}) {
  const request = getAdapter(provider).buildStreamRequest<string>({
    baseUrl: "https://a.test",
    apiKey: "key",
    modelId,
    history: [],
    userMessage: "Hi",
    readImageAttachments: (attachments = []) => attachments.map((data) => ({ mediaType: "image/png", data })),
    ...changes,
  });
  return { ...request, body: JSON.parse(request.body) };
}

const read = (provider: string, ...payloads: object[]): ProviderStreamEvent[] =>
  payloads.flatMap((payload) => getAdapter(provider).parseSSELine(JSON.stringify(payload)));

test("the subscription providers have no adapter", () => {
  for (const provider of ["openai-codex", "xai"])
    expect(() => getAdapter(provider)).toThrow(`不支持的供应商: ${provider}`);
  expect(getAdapter("zhipu").providerType).toBe("openai");
});

test.each([
  ["anthropic", "CLAUDE-OPUS-4-7", "adaptive-only"],
  ["anthropic", "claude-opus-4-71", "manual-only"],
  ["minimax", "deepseek-v4-pro", "effort-based-max"],
  ["kimi-coding", "kimi-k3", "adaptive-preferred"],
  ["kimi-coding", "kimi-k2", "none"],
])("%s thinks with %s in the mode %s", (provider, modelId, mode) => {
  expect(detectThinkingCapability(provider, modelId).mode).toBe(mode);
});

describe("Anthropic messages", () => {
  test.each([
    ["minimax", "m", true, { max_tokens: 2048 }],
    ["deepseek", "deepseek-v4-pro", false, { max_tokens: 8192, thinking: { type: "disabled" } }],
    [
      "deepseek",
      "deepseek-v4-pro",
      true,
      { max_tokens: 32_000, thinking: { type: "enabled" }, output_config: { effort: "max" } },
    ],
    ["deepseek", "chat", true, { max_tokens: 32_768, thinking: { type: "enabled", budget_tokens: 16_384 } }],
    [
      "anthropic",
      "claude-opus-4-6",
      true,
      { max_tokens: 32_000, thinking: { type: "adaptive", display: "summarized" } },
    ],
    ["anthropic", "claude-opus-4-6", false, { max_tokens: 8192 }],
    [
      "kimi-coding",
      "kimi-k3",
      true,
      { max_tokens: 32_000, thinking: { type: "adaptive", display: "summarized" }, output_config: { effort: "high" } },
    ],
  ])("%s with %s, thinking %s", (provider, model, thinkingEnabled, settings) => {
    const { body } = build(provider, model, { thinkingEnabled });
    expect(body).toEqual({ model, messages: [{ role: "user", content: "Hi" }], stream: true, ...settings });
  });

  test.each([
    ["anthropic-compatible", "key", { "x-api-key": "key", Authorization: "Bearer key" }],
    ["minimax", "key", { Authorization: "Bearer key" }],
    ["xiaomi", "key", { "api-key": "key" }],
    ["zhipu-coding-team", "org=o;token=t", { Authorization: "Bearer t", "User-Agent": "VelmoraPersonal/0.0.0" }],
  ])("the headers of %s", (provider, apiKey, headers) => {
    const fixed = { "anthropic-version": "2023-06-01", "content-type": "application/json" };
    expect(build(provider, "m", { apiKey }).headers).toEqual({ ...fixed, ...headers });
  });

  test("thinking goes back in its order with its signatures, or not at all", () => {
    const turn = {
      role: "assistant" as const,
      content: "Text",
      reasoning: "ab",
      thinkingBlocks: [{ thinking: "a", signature: "s" }, { thinking: "b" }],
      toolCalls: [{ id: "c", name: "f", arguments: { x: 1 }, metadata: {} }],
    };
    const results = [{ toolCallId: "c", content: "r" }];
    const replay = (thinkingEnabled: boolean) =>
      build("anthropic", "m", { thinkingEnabled, continuationMessages: [turn, { role: "tool", results }] }).body
        .messages;
    const rest = [
      { type: "text", text: "Text" },
      { type: "tool_use", id: "c", name: "f", input: { x: 1 } },
    ];
    const thoughts = [
      { type: "thinking", thinking: "a", signature: "s" },
      { type: "thinking", thinking: "b" },
    ];
    expect(replay(true)[1].content).toEqual([...thoughts, ...rest]);
    expect(replay(false)[1].content).toEqual(rest);
    expect(replay(false)[2].content).toEqual([
      { type: "tool_result", tool_use_id: "c", content: "r", is_error: false },
    ]);
  });
});

test("images stand where each protocol wants them", () => {
  const images = { attachments: ["AA"], history: [{ role: "user" as const, content: "", attachments: ["BB"] }] };
  const anthropic = (data: string) => ({ type: "image", source: { type: "base64", media_type: "image/png", data } });
  expect(build("anthropic", "m", images).body.messages).toEqual([
    { role: "user", content: [anthropic("BB")] },
    { role: "user", content: [anthropic("AA"), { type: "text", text: "Hi" }] },
  ]);
  const url = "data:image/png;base64,AA";
  expect(build("openai", "m", images).body.messages[1].content).toEqual([
    { type: "image_url", image_url: { url } },
    { type: "text", text: "Hi" },
  ]);
  expect(build("openai-responses", "m", images).body.input[1].content).toEqual([
    { type: "input_text", text: "Hi" },
    { type: "input_image", image_url: url, detail: "auto" },
  ]);
});

test("pieces of parallel calls find their own call in chat completions", () => {
  const piece = (...calls: object[]) => ({ choices: [{ delta: { tool_calls: calls } }] });
  const events = read(
    "openai",
    piece({ index: 0, function: { name: "a" } }, { index: 1, id: "x", function: { name: "b", arguments: "{" } }),
    piece({ index: 0, function: { arguments: "{}" } }),
    { choices: [{ delta: {}, finish_reason: "tool_calls" }] },
  );
  expect(events).toEqual([
    { type: "tool_call_start", toolCallId: "tc_0", toolName: "a", metadata: { outputIndex: 0 } },
    { type: "tool_call_start", toolCallId: "x", toolName: "b", metadata: { outputIndex: 1 } },
    { type: "tool_call_delta", toolCallId: "x", argumentsDelta: "{", metadata: { outputIndex: 1 } },
    { type: "tool_call_delta", toolCallId: "", argumentsDelta: "{}", metadata: { outputIndex: 0 } },
    { type: "done", stopReason: "tool_use" },
  ]);
});

describe("OpenAI responses", () => {
  test("a call keeps both of its ids", () => {
    const item = { type: "function_call", call_id: "c1", id: "i1", name: "f" };
    const [started] = read("openai-responses", { type: "response.output_item.added", output_index: 2, item });
    expect(started).toMatchObject({ toolCallId: "c1|i1", metadata: { itemId: "i1", outputIndex: 2 } });
    const bare = { type: "function_call" };
    expect(read("openai-responses", { type: "response.output_item.added", output_index: 2, item: bare })).toMatchObject(
      [{ toolCallId: "call_2", toolName: "function" }],
    );
    const toolCalls = [{ id: "c1|i1", name: "f", arguments: {}, metadata: {} }];
    const { body } = build("openai-responses", "m", {
      continuationMessages: [
        { role: "assistant", content: "", reasoning: "", thinkingBlocks: [], toolCalls },
        { role: "tool", results: [{ toolCallId: "c1|i1", content: "r" }] },
      ],
    });
    expect(body.input.slice(1)).toEqual([
      { type: "function_call", id: "i1", call_id: "c1", name: "f", arguments: "{}" },
      { type: "function_call_output", call_id: "c1", output: "r" },
    ]);
  });

  test.each([
    [{ type: "response.failed", response: { error: { code: "c", message: "m" } } }, "c: m"],
    [{ type: "response.failed", response: { incomplete_details: { reason: "r" } } }, "r"],
    [{ type: "response.failed" }, "OpenAI Responses 请求失败"],
    [{ type: "error" }, "OpenAI Responses 流式错误"],
  ])("%o is a failure", (payload, error) => {
    expect(read("openai-responses", payload)).toEqual([
      { type: "error", error },
      { type: "done", stopReason: "error" },
    ]);
  });
});

test("a provider's error is told by its message, else by its type or code", () => {
  const errors = [
    read("anthropic", { type: "error", error: { type: "overloaded_error" } }),
    read("openai", { error: { message: "", code: 429 } }),
    read("openai", { error: "busy" }),
    read("openai", { error: null, choices: [] }),
  ];
  expect(errors.flat().map((event) => event.type === "error" && event.error)).toEqual([
    "overloaded_error",
    "429",
    "busy",
  ]);
});

test("Google gets its key in a header, and its answer is read with thoughts and calls", () => {
  const { url, headers, body } = build("google", "gemini-4", {
    history: [{ role: "assistant", content: "Yes", reasoning: "Hm" }],
  });
  expect(url).toBe("https://a.test/v1beta/models/gemini-4:streamGenerateContent?alt=sse");
  expect(headers["x-goog-api-key"]).toBe("key");
  expect(body.contents[0]).toEqual({ role: "model", parts: [{ text: "Hm", thought: true }, { text: "Yes" }] });
  const parts = [{ text: "Hm", thought: true }, { text: "Yes" }, { functionCall: { name: "f", args: { x: 1 } } }];
  const events = read("google", { candidates: [{ content: { parts } }] });
  expect(events.map((event) => event.type)).toEqual(["reasoning", "chunk", "tool_call_start", "tool_call_delta"]);
});
