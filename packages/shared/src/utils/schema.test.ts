import { expect, test } from "vitest";
import * as z from "zod";
import { dateTimeSchema, maxUnits, parseWithSchema } from "./schema.ts";

const lettersOnly = z.string().regex(/^[a-z]+$/, "只能用字母");

test.each([
  ["the schema's own text", z.object({ name: z.string().min(1, "请填写名称") }), { name: "" }, "请填写名称"],
  ["the first of several problems", z.object({ a: z.string("甲"), b: z.string("乙") }), {}, "甲"],
  ["a Chinese text where the schema has none", z.number(), "1", "无效输入：期望 数字，实际接收 string"],
  ["how long a text may be", z.string().check(maxUnits(3)), "长长长长", "文字太长，最多 3 个字符"],
  ["which text is too long", z.string().check(maxUnits(3, "简介")), "长长长长", "简介太长，最多 3 个字符"],
  ["what is wrong with a key of a map", z.record(lettersOnly, z.boolean()), { "a b": true }, "只能用字母"],
])("reports %s", (_case, schema, value, text) => {
  expect(() => parseWithSchema(schema, value)).toThrow(new RegExp(`^${text}$`));
});

test.each([
  ["2025-03-01T08:30Z", true],
  ["2024-02-29T23:59:59.123456+08:00", true],
  ["2025-02-29T08:30:00Z", false],
  ["2025-04-31T08:30:00Z", false],
  ["2025-03-01T24:00:00Z", false],
  ["2025-03-01T08:30:00", false],
  ["2025-03-01", false],
])("a date and time: %s is %s", (text, valid) => {
  expect(dateTimeSchema.safeParse(text).success).toBe(valid);
});
