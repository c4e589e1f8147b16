import { expect, test } from "vitest";
import type { JsonSchema } from "./types.ts";
import { validate } from "./validate.ts";

const STRING: JsonSchema = { type: "string" };
const lines = (schema: JsonSchema, value: unknown) =>
  validate(schema, value).map(({ path, expected, got }) => `${path}: ${expected}; ${got}`);

test.each<[JsonSchema, unknown, string[]]>([
  [{ type: "object", required: ["a"] }, [1, 2], ["$: object; array(2)"]],
  [{ type: ["string", "null"] }, null, []],
  [{ type: ["string", "null"] }, 1.5, ["$: string | null; number 1.5"]],
  [{ type: "number" }, Number.NaN, ["$: number; number NaN"]],
  [
    { type: "integer", minimum: 3, exclusiveMaximum: 2.5 },
    2.5,
    ["$: integer; number 2.5", "$: >= 3; number 2.5", "$: < 2.5; number 2.5"],
  ],
  [{ maximum: 0, exclusiveMinimum: 1 }, 1, ["$: <= 0; number 1", "$: > 1; number 1"]],
  [{ const: null }, false, ["$: null; boolean false"]],
  [{ const: { a: 1, b: [2] } }, { b: [2], a: 1 }, []],
  [{ enum: ["a", [1, 2]] }, [2, 1], ['$: one of string "a", array(2); array(2)']],
  [{ anyOf: [STRING, { type: "object", required: ["a"] }] }, {}, ["$: one of 2 variants; object"]],
  [{ maxLength: 1, pattern: "b" }, "😀", ["$: string length <= 1; length 2", '$: match /b/; string "😀"']],
  [{ minLength: 3, pattern: "b" }, "ab", ["$: string length >= 3; length 2"]],
  [{ pattern: "(" }, "(".repeat(25), [`$: match /(/; string "${"(".repeat(20)}…"`]],
  [{ type: "array", prefixItems: [STRING, STRING] }, ["a", 2, 3], ["$[1]: string; number 2"]],
  [
    { type: "array", prefixItems: [{}], items: STRING, maxItems: 1 },
    [1, 2],
    ["$: at most 1 items; array(2)", "$[1]: string; number 2"],
  ],
  [{ type: "array", minItems: 1 }, [], ["$: at least 1 items; array(0)"]],
  [{ type: "object", additionalProperties: STRING }, { x: 1 }, ["$.x: string; number 1"]],
  [{ $ref: "#/$defs/toString", $defs: {} }, 1, ["$: schema #/$defs/toString; unresolved $ref"]],
  [
    { type: "object", required: ["toString"], properties: {}, additionalProperties: false },
    { constructor: 1 },
    ["$.toString: present; missing", "$.constructor: no additional property; number 1"],
  ],
])("%j against %j", (schema, value, expected) => {
  expect(lines(schema, value)).toEqual(expected);
});

test("a pattern that would search for years counts as no match, and costs its time once for a whole list", () => {
  const texts = Array.from({ length: 100 }, () => `${"a".repeat(60)}!`);
  expect(validate({ type: "array", items: { pattern: "^(a+)+$" } }, texts)).toHaveLength(100);
  expect(validate({ pattern: "^(a+)+$" }, "aaa")).toEqual([]);
});
