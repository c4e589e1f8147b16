import { expect, test } from "vitest";
import { fitRequest } from "./fit-request.ts";
import { describeModel } from "./model-catalog.ts";
import { offeredModel } from "./model-offer.ts";
import type { ModelProtocol } from "./model-protocols.ts";
import { type ModelFamily, refusalOf } from "./provider-rules.ts";
import { mendToolSchema } from "./tool-schemas.ts";

/** What servers really send: old forms, circles, references into nothing, and words that some makers don't know. */
const BAD_SCHEMA = {
  $schema: "http://json-schema.org/draft-07/schema#",
  anyOf: [{ required: ["id"] }, { required: ["name"] }],
  properties: {
    id: { type: "any", required: true },
    kind: { const: "file", enum: [] },
    size: { type: ["integer", "null"], exclusiveMinimum: 0 },
    when: { type: "string", format: "uri", anyOf: [{ format: "date" }, { pattern: "^now$" }] },
    tags: { type: "array" },
    pair: { type: "array", items: [{ type: "string" }, { type: "number" }] },
    parent: { $ref: "#/definitions/node" },
    lost: { $ref: "https://elsewhere.example/schema.json", description: 7 },
  },
  definitions: { node: { type: "object", properties: { parent: { $ref: "#/definitions/node" } } } },
  additionalProperties: false,
};

test.each<[ModelFamily, ModelProtocol, dialect: string, id: string]>([
  ["gpt", "openai-responses", "openai", "gpt-6.2-sol"],
  ["claude", "anthropic", "anthropic", "claude-opus-5-5"],
  ["kimi", "openai", "moonshotai-cn", "kimi-k3"],
  ["gemini", "openai", "google", "gemini-3.8-flash"],
])("the schema of any tool passes with %s", (family, protocol, dialect, id) => {
  const place = { protocol, dialect, id, baseUrl: "http://localhost" };
  const model = offeredModel({ id, protocol }, describeModel(place));
  const tool = {
    name: "mcp__shop__find",
    description: "",
    [protocol === "anthropic" ? "input_schema" : "parameters"]: BAD_SCHEMA,
  };
  const body = {
    model: id,
    max_tokens: 9,
    tools: [protocol === "openai" ? { type: "function", function: tool } : tool],
  };
  const judge = (asked: object) => refusalOf(family, { protocol, body: asked, headers: {} })?.status;
  expect(judge(body)).toBe(400);
  expect(judge(fitRequest(model, body, () => undefined))).toBeUndefined();
});

test("a schema loses only what is wrong with it", () => {
  const good = {
    type: "object",
    properties: { a: { type: "string", minLength: 1 }, b: { anyOf: [{ type: "null" }, { $ref: "#/$defs/b" }] } },
    required: ["a"],
    $defs: { b: { type: "number" } },
    additionalProperties: false,
  };
  expect(mendToolSchema(good)).toEqual(good);
  const { properties } = mendToolSchema(BAD_SCHEMA, { isPlain: true }) as { properties: Record<string, unknown> };
  expect(properties).toMatchObject({
    kind: { type: "string", enum: ["file"] },
    size: { type: "integer", nullable: true },
    pair: { items: { type: "string" } },
    parent: { type: "object", properties: { parent: { type: "object" } } },
  });
});

test("thoughts that nobody has kept don't go back by their name", () => {
  const model = offeredModel({ id: "gpt-y", protocol: "openai-responses" });
  const call = { type: "function_call", id: "fc_1", call_id: "c1", name: "ls", arguments: "{}" };
  const result = { type: "function_call_output", call_id: "c1", output: "" };
  const thought = { type: "reasoning", id: "rs_1", summary: [] };
  const sent = (...input: object[]) => fitRequest(model, { input }, () => undefined).input;
  const { id: _id, ...nameless } = call;
  expect(sent(thought, call, result)).toEqual([nameless, result]);
  expect(sent(call, result)).toEqual([nameless, result]);
  const whole = [{ ...thought, encrypted_content: "x" }, call, result];
  expect(sent(...whole)).toEqual(whole);
});
