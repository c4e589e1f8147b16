import { expect, test } from "vitest";
import { validateSchemaValue } from "./json-schema.ts";
import { appendOutputFormatInstruction, validateFinalOutput } from "./output-format.ts";

const says = (text: string) => ({ role: "assistant", content: [{ type: "text", text }] });
const check = (...messages: unknown[]) =>
  validateFinalOutput(messages, { schema: { type: "object" } }).map(({ path, message }) => `${path}: ${message}`);

test("the prompt ends with the form of the answer", () => {
  const schema = { type: "object" };
  expect(appendOutputFormatInstruction("做吧", undefined)).toBe("做吧");
  expect(appendOutputFormatInstruction("做吧", { name: "报告", description: "一份报告", schema })).toBe(`做吧

<output_format>
你必须只输出一个 JSON 值，不要输出 Markdown 代码块、前后解释或额外文本。
该 JSON 必须符合 「报告」：
说明：一份报告
{
  "type": "object"
}
</output_format>`);
});

test("the last text counts, also inside a code block or a sentence", () => {
  const calls = { role: "assistant", content: [{ type: "toolCall" }] };
  expect(check(says("[]"), says("```JSON\n{}\n```"), calls)).toEqual([]);
  expect(check(says('这是 {"a": {}} 。'))).toEqual([]);
  expect(check(says("先 {} 再 {}"))).toEqual([expect.stringMatching(/^\$: 不是有效 JSON：.*先/)]);
  expect(check(calls)).toEqual(["$: 未找到可校验的最终文本输出"]);
});

test.each([
  [3, { type: ["integer", 5] }, []],
  [null, { type: ["string", "null"] }, []],
  ["", { type: ["integer", "null"] }, ["$: 类型不匹配，期望 integer | null"]],
  [1, { type: "toString" }, []],
  [{ a: 1, b: 2 }, { const: { b: 2, a: 1 } }, ["$: 与 const 约定值不一致"]],
  ["x", { enum: [] }, ["$: 不在 enum 允许值内"]],
  [
    "abc",
    { minLength: 4, maxLength: 2, pattern: "^b" },
    ["$: 字符串长度不足，至少 4", "$: 字符串长度超出，至多 2", "$: 不匹配 pattern：^b"],
  ],
  ["abc", { pattern: "(" }, []],
  [0.3, { multipleOf: 0.1, minimum: 0.3, exclusiveMaximum: 0.3 }, ["$: 须小于 0.3"]],
  [7, { multipleOf: 2, maximum: 5, exclusiveMinimum: 7 }, ["$: 大于最大值 5", "$: 须大于 7", "$: 须为 2 的整数倍"]],
  [{}, { required: ["toString"], properties: { valueOf: { type: "string" } } }, ["$.toString: 缺少必填字段"]],
  [{ a: 1 }, { additionalProperties: false }, []],
  [{ a: 1, b: 1 }, { properties: { a: true }, additionalProperties: false }, ["$.b: 不允许的额外字段"]],
  [
    [{}, 1],
    { minItems: 3, items: { required: ["n"], type: "object" } },
    ["$: 元素数量不足，至少 3", "$[0].n: 缺少必填字段", "$[1]: 类型不匹配，期望 object"],
  ],
  [
    1,
    { anyOf: [{ type: "string" }, { minimum: 2 }], oneOf: [{}, {}] },
    ["$: 不满足 anyOf 中任一 schema", "$: 不满足 oneOf 的唯一匹配要求"],
  ],
  [1, { allOf: [{ minimum: 2 }, { minimum: 3 }] }, ["$: 小于最小值 2", "$: 小于最小值 3"]],
])("%j against %j", (value, schema, failures) => {
  expect(validateSchemaValue(value, schema, "$").map(({ path, message }) => `${path}: ${message}`)).toEqual(failures);
});
