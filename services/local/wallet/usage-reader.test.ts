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
          usage: { input_tokens: 5, cache_read_input_tokens: 3, cache_creation_input_tokens: 2, output_tokens: 1 },
        },
      },
      { delta: { text: '他说 "usage"' } },
      { usage: { output_tokens: 9 } },
    ],
    { input: 10, cached: 3, output: 9 },
  ],
  [
    "the last count of a chat completion holds, under whatever name the cached tokens stand",
    "openai",
    [
      { choices: [{ usage: { prompt_tokens: 4, completion_tokens: 1 } }] },
      { choices: [], usage: { prompt_tokens: 10, prompt_cache_hit_tokens: 4, completion_tokens: 2 } },
    ],
    { input: 10, cached: 4, output: 2 },
  ],
  [
    "a response tells it when it is complete",
    "openai-responses",
    [
      { response: { usage: null } },
      { response: { usage: { input_tokens: 7, input_tokens_details: { cached_tokens: 2 }, output_tokens: 3 } } },
    ],
    { input: 7, cached: 2, output: 3 },
  ],
  ["no usage is not the same as none used", "openai", [{ choices: [{ delta: { content: "hi" } }] }], null],
])("%s", (_name, protocol, events, expected) => {
  const reader = createUsageReader(protocol, true);
  // In pieces that respect neither lines nor characters.
  const bytes = Buffer.from(events.map(line).join(""));
  for (let at = 0; at < bytes.length; at += 7) reader.read(bytes.subarray(at, at + 7));
  expect(reader.result()).toEqual(expected);
});
