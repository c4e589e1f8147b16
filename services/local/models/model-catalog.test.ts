import { expect, test } from "vitest";
import { describeModel } from "./model-catalog.ts";
import { builtInModelSchema, offeredModel } from "./model-offer.ts";
import type { ModelProtocol } from "./model-protocols.ts";

const describe = (protocol: ModelProtocol, baseUrl: string, id: string) => describeModel({ protocol, baseUrl, id });

test.each<[what: string, ModelProtocol, baseUrl: string, id: string, expected: object]>([
  [
    "a maker's own model, whole",
    "openai",
    "https://api.deepseek.com",
    "deepseek-flash",
    {
      dialect: { maker: "deepseek", compat: { thinkingFormat: "deepseek", maxTokensField: "max_tokens" } },
      contextWindow: 1_000_000,
    },
  ],
  [
    "GPT in chat completions, which it has outgrown",
    "openai",
    "https://api.openai.com/v1",
    "gpt-6.2-sol",
    {
      dialect: { maker: "openai", api: "openai-responses", thinkingLevelMap: { off: null } },
    },
  ],
  [
    "a model newer than the catalogue, like its family",
    "anthropic",
    "https://api.anthropic.com/v1",
    "claude-opus-6",
    {
      dialect: { maker: "anthropic", compat: { forceAdaptiveThinking: true, supportsMidConvoEffort: true } },
    },
  ],
  [
    "a relay's model newer than the catalogue, like the last one with the same protocol",
    "anthropic",
    "https://openrouter.ai/api/v1",
    "anthropic/claude-opus-6",
    {
      dialect: { maker: "openrouter", compat: { forceAdaptiveThinking: true } },
    },
  ],
  [
    "a form that the catalogue doesn't have, like the model itself, and not like its form for batches",
    "anthropic",
    "https://openrouter.ai/api/v1",
    "anthropic/claude-opus-5.5:nitro",
    { dialect: { maker: "openrouter", compat: { forceAdaptiveThinking: true } } },
  ],
  [
    "a relay's new model of which there is only a free form",
    "openai",
    "https://openrouter.ai/api/v1",
    "recursive/flint-v1.2:free",
    { dialect: { maker: "openrouter" } },
  ],
  [
    "Gemini behind its address for chat completions",
    "openai",
    "https://generativelanguage.googleapis.com/v1beta/openai",
    "gemini-3.8-flash",
    {
      dialect: { maker: "google", api: "openai-completions", compat: { supportsStore: false } },
    },
  ],
  [
    "Qwen at the address of a customer's workspace",
    "openai",
    "https://llm-abc123.cn-beijing.maas.aliyuncs.com/compatible-mode/v1",
    "qwen3.8-plus",
    {
      dialect: { maker: "qwen-token-plan", compat: { thinkingFormat: "qwen" } },
    },
  ],
  [
    "a relay's model: what holds everywhere",
    "openai",
    "https://relay.example/v1",
    "moonshotai/kimi-k3",
    {
      dialect: {
        compat: {
          supportsStore: false,
          maxTokensField: "max_tokens",
          requiresReasoningContentOnAssistantMessages: true,
        },
      },
      reasoning: true,
    },
  ],
  [
    "a relay's GPT, which doesn't think beside tools",
    "openai",
    "https://relay.example/v1",
    "gpt-5.6-sol",
    {
      dialect: { thinkingLevelMap: { off: "none", low: null, high: null } },
    },
  ],
  [
    "a model of this machine",
    "openai",
    "http://localhost:11434/v1",
    "my-model:8b",
    {
      dialect: { api: "openai-completions", compat: { supportsStore: false, maxTokensField: "max_tokens" } },
    },
  ],
])("%s", (_what, protocol, baseUrl, id, expected) => {
  expect(describe(protocol, baseUrl, id)).toMatchObject(expected);
});

test.each<[what: string, named: object, baseUrl: string, expected: object]>([
  [
    "a model by its id alone",
    { id: "deepseek-flash" },
    "https://api.deepseek.com",
    { reasoning: true, reasoning_levels: ["off", "low", "high", "max"], max_output_tokens: 64_000 },
  ],
  [
    "one that can only think or not",
    { id: "kimi-k2.6" },
    "https://api.moonshot.cn/v1",
    { reasoning_levels: ["off", "high"], reasoning_mode: "toggle" },
  ],
  [
    "an older one, which takes less than the newest of its maker",
    { id: "glm-4.6" },
    "https://open.bigmodel.cn/api/paas/v4",
    { max_input_tokens: 128_000, max_output_tokens: 16_000, dialect: { compat: { thinkingFormat: "zai" } } },
  ],
  [
    "a smaller one without a version",
    { id: "qwen-turbo" },
    "https://dashscope.aliyuncs.com/compatible-mode/v1",
    { max_input_tokens: 128_000, max_output_tokens: 16_000 },
  ],
  [
    "one whose date looks like a version",
    { id: "qwen-max-2025-01-25" },
    "https://dashscope.aliyuncs.com/compatible-mode/v1",
    { max_input_tokens: 128_000, max_output_tokens: 16_000 },
  ],
  [
    "one whose size looks like a version",
    { id: "qwen3-32b" },
    "https://dashscope.aliyuncs.com/compatible-mode/v1",
    { max_input_tokens: 128_000, max_output_tokens: 16_000 },
  ],
  [
    "a newer one, like the newest that is known",
    { id: "glm-6" },
    "https://open.bigmodel.cn/api/paas/v4",
    { max_output_tokens: 64_000 },
  ],
  [
    "what the person says of it holds",
    { id: "deepseek-flash", max_input_tokens: 9, reasoning_levels: ["off", "max"] },
    "https://api.deepseek.com",
    { max_input_tokens: 9, dialect: { thinkingLevelMap: { off: "none", low: null, high: null, max: "max" } } },
  ],
  [
    "an unknown one, which nobody asks to think",
    { id: "my-model" },
    "http://localhost:8000/v1",
    { reasoning: false, max_input_tokens: 128_000, input_modalities: ["text", "image"] },
  ],
])("offered: %s", (_what, named, baseUrl, expected) => {
  const model = builtInModelSchema.parse({ ...named, protocol: "openai" });
  expect(offeredModel(model, describeModel({ ...model, baseUrl })).catalog).toMatchObject(expected);
});
