import { expect, test } from "vitest";
import { fitRequest } from "./fit-request.ts";
import { describeModel } from "./model-catalog.ts";
import { type OfferedModel, offeredModel } from "./model-offer.ts";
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
    code: { type: "string", pattern: "\\d+", maxLength: 5000 },
    free: true,
  },
  definitions: { node: { type: "object", properties: { parent: { $ref: "#/definitions/node" } } } },
  additionalProperties: false,
};

test.each<[ModelFamily, ModelProtocol, dialect: string | undefined, id: string]>([
  ["gpt", "openai-responses", "openai", "gpt-6.2-sol"],
  ["claude", "anthropic", "anthropic", "claude-opus-5-5"],
  ["kimi", "openai", "moonshotai-cn", "kimi-k3"],
  ["gemini", "openai", "google", "gemini-3.8-flash"],
  ["local", "openai", undefined, "mistral-small:24b"],
  ["local", "anthropic", undefined, "mistral-small:24b"],
])("the schema of any tool passes with %s", (family, protocol, dialect, id) => {
  const model = served({ protocol, dialect, id });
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

function served({ protocol, dialect, id }: { protocol: ModelProtocol; dialect?: string; id: string }): OfferedModel {
  const place = { protocol, dialect, id, baseUrl: "http://localhost", apiKey: "" };
  return { ...offeredModel({ id, protocol }, describeModel(place)), provider: place };
}

const user = (content: unknown) => ({ role: "user", content });
const said = (content: string) => ({ role: "assistant", content });
const calls = (...ids: string[]) => ({
  role: "assistant",
  content: null,
  tool_calls: ids.map((id) => ({ id, type: "function", function: { name: "ls", arguments: "{}" } })),
});
const result = (id: string) => ({ role: "tool", tool_call_id: id, content: id });
const picture = { type: "image_url", image_url: { url: "data:" } };

test.each([
  ["a stop before the first word", [user("a"), user("b")], "user"],
  [
    "a stop between tools",
    [user("a"), calls("123456789"), result("123456789"), user("b")],
    "user call tool nothing user",
  ],
  [
    "a picture that a tool has found",
    [user("a"), calls("123456789"), result("123456789"), user([picture])],
    "user call tool nothing user",
  ],
  [
    "another model's calls",
    [user("a"), calls("call_1", "call_2"), result("call_1"), result("call_2")],
    "user call tool call tool",
  ],
  ["a list of texts", [user([{ type: "text", text: "a" }])], "user"],
  ["a beginning that was left out", [said("a"), user("b")], "nothing said user"],
])("every chat template takes %s", (_what, messages, expected) => {
  const judge = (id: string) => {
    const { messages: sent } = fitRequest(served({ protocol: "openai", id }), { messages }, () => undefined);
    return { sent, refusal: refusalOf("local", { protocol: "openai", body: { messages: sent }, headers: {} }) };
  };
  const { sent, refusal } = judge("mistral-small:24b");
  expect(refusal).toBeUndefined();
  const kinds = sent.map(({ role, content, tool_calls }: { role: string; content: unknown; tool_calls?: unknown }) => {
    if (tool_calls) return "call";
    // What nobody has said must not read as an answer or a request.
    return String(content).startsWith("（此处没有") ? "nothing" : role === "assistant" ? "said" : role;
  });
  expect(kinds.join(" ")).toBe(expected);
  // Behind a relay, the maker's own server may answer.
  expect(judge("deepseek-v4-pro")).toMatchObject({ sent: messages, refusal: { status: 500 } });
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

test("behind a relay, a maker's model may still send anything where a tool takes it", () => {
  const parameters = {
    type: "object",
    properties: { value: { description: "any" }, filters: { type: "object", additionalProperties: {} } },
  };
  const sent = (id: string) =>
    fitRequest(served({ protocol: "openai", id }), { tools: [{ function: { parameters } }] }, () => undefined).tools[0]
      .function.parameters;
  expect(sent("gpt-6.2-sol")).toEqual(parameters);
  expect(sent("mistral-small:24b").properties.value.type).toBe("string");
});

test("for a chat template, a value that may also be null keeps its type", () => {
  const properties = {
    count: { type: ["null", "integer"] },
    rows: { anyOf: [{ type: "null" }, { type: "array", items: {} }, { type: "object" }] },
  };
  expect(mendToolSchema({ properties }, { isForTemplates: true }).properties).toMatchObject({
    count: { type: "integer" },
    rows: { type: "array" },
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
