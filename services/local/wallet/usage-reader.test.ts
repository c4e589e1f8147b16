import { expect, test } from "vitest";
import type { ModelProtocol } from "../models/model-protocols.ts";
import { createUsageReader } from "./usage-reader.ts";

const line = (data: unknown) => `data: ${JSON.stringify(data)}\n\n`;

test.each<[string, ModelProtocol, unknown[], object | null]>([
  [
    "Anthropic counts cached tokens apart, and completes the count at the end",
    "anthropic",
    [
      {
        message: {
          usage: {
            input_tokens: 5,
            cache_read_input_tokens: 3,
            cache_creation_input_tokens: 2,
            cache_creation: { ephemeral_5m_input_tokens: 1, ephemeral_1h_input_tokens: 1 },
            output_tokens: 1,
          },
        },
      },
      { delta: { text: '他说 "usage"' } },
      { usage: { output_tokens: 9 } },
    ],
    { input: 10, cached: 3, written: 2, writtenForHour: 1, output: 9 },
  ],
  [
    "the last count of a chat completion holds, under whatever name the cached tokens stand",
    "openai",
    [
      { choices: [{ usage: { prompt_tokens: 4, completion_tokens: 1 } }] },
      { choices: [], usage: { prompt_tokens: 10, prompt_cache_hit_tokens: 4, completion_tokens: 2 } },
    ],
    { input: 10, cached: 4, written: 0, output: 2 },
  ],
  [
    "chat completions also tell what was written to the cache, which is a part of the input",
    "openai",
    [
      { usage: { prompt_tokens: 9, prompt_tokens_details: { cached_tokens: 4, cache_write_tokens: 8 } } },
      { usage: { completion_tokens: 1 } },
    ],
    { input: 9, cached: 4, written: 5, output: 1 },
  ],
  [
    "a response tells it when it is complete",
    "openai-responses",
    [
      { response: { usage: null } },
      {
        response: {
          usage: {
            input_tokens: 7,
            input_tokens_details: { cached_tokens: 2, cache_write_tokens: 4 },
            output_tokens: 3,
          },
        },
      },
    ],
    { input: 7, cached: 2, written: 4, output: 3 },
  ],
  ["no usage is not the same as none used", "openai", [{ choices: [{ delta: { content: "hi" } }] }], null],
])("%s", (_name, protocol, events, expected) => {
  const reader = createUsageReader(protocol, true);
  // In pieces that respect neither lines nor characters.
  const bytes = Buffer.from(events.map(line).join(""));
  for (let at = 0; at < bytes.length; at += 7) reader.read(bytes.subarray(at, at + 7));
  expect(reader.result()).toEqual(expected);
});
