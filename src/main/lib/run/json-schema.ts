// Checks a value against a JSON schema and tells every failure in Chinese. Of the schema language it knows what output
// formats use; anything else is passed over.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

export interface OutputValidationFailure {
  /** "$" for the whole value, then such as "$.items[0].name". */
  path: string;
  message: string;
}

type Schema = Record<string, unknown>;

export function validateSchemaValue(value: unknown, schema: Schema, path: string): OutputValidationFailure[] {
  const own = CHECKS.flatMap((check) => check(value, schema)).map((message) => ({ path, message }));
  return [
    ...own,
    ...checkObject(value, schema, path),
    ...checkArray(value, schema, path),
    ...combine(value, schema, path),
  ];
}

// --- The value itself ------------------------------------------------------------------------------------------------

const IS_OF_TYPE: Record<string, (value: unknown) => boolean> = {
  object: isRecord,
  array: Array.isArray,
  string: (value) => typeof value === "string",
  number: Number.isFinite,
  integer: Number.isInteger,
  boolean: (value) => typeof value === "boolean",
  null: (value) => value === null,
};

/** `limit` is the keyword's own value. True when the value satisfies it. */
type Limit = [keyword: string, holds: (size: number, limit: number) => boolean, message: (limit: number) => string];

const LENGTH_LIMITS: Limit[] = [
  ["minLength", (length, limit) => length >= limit, (limit) => `字符串长度不足，至少 ${limit}`],
  ["maxLength", (length, limit) => length <= limit, (limit) => `字符串长度超出，至多 ${limit}`],
];
const NUMBER_LIMITS: Limit[] = [
  ["minimum", (number, limit) => number >= limit, (limit) => `小于最小值 ${limit}`],
  ["maximum", (number, limit) => number <= limit, (limit) => `大于最大值 ${limit}`],
  ["exclusiveMinimum", (number, limit) => number > limit, (limit) => `须大于 ${limit}`],
  ["exclusiveMaximum", (number, limit) => number < limit, (limit) => `须小于 ${limit}`],
  ["multipleOf", (number, step) => step <= 0 || isWhole(number / step), (step) => `须为 ${step} 的整数倍`],
];
const COUNT_LIMITS: Limit[] = [
  ["minItems", (count, limit) => count >= limit, (limit) => `元素数量不足，至少 ${limit}`],
  ["maxItems", (count, limit) => count <= limit, (limit) => `元素数量超出，至多 ${limit}`],
];

/** Allows for rounding: 0.3 is a multiple of 0.1, but not exactly so as floating-point numbers. */
const isWhole = (quotient: number) => Math.abs(quotient - Math.round(quotient)) <= 1e-9;

function exceeded(size: number, schema: Schema, limits: Limit[]): string[] {
  return limits.flatMap(([keyword, holds, message]) => {
    const limit = schema[keyword];
    return typeof limit === "number" && !holds(size, limit) ? [message(limit)] : [];
  });
}

const CHECKS: ((value: unknown, schema: Schema) => string[])[] = [
  (value, { type }) => {
    const names = [type].flat().filter((name) => typeof name === "string");
    const fits = (name: string) => !Object.hasOwn(IS_OF_TYPE, name) || IS_OF_TYPE[name]!(value);
    return names.length === 0 || names.some(fits) ? [] : [`类型不匹配，期望 ${names.join(" | ")}`];
  },
  (value, schema) => (Object.hasOwn(schema, "const") && !isSame(value, schema.const) ? ["与 const 约定值不一致"] : []),
  (value, { enum: allowed }) =>
    Array.isArray(allowed) && !allowed.some((entry) => isSame(value, entry)) ? ["不在 enum 允许值内"] : [],
  (value, schema) => {
    if (typeof value !== "string") return [];
    const { pattern } = schema;
    const mismatch = typeof pattern === "string" && compile(pattern)?.test(value) === false;
    return [...exceeded(value.length, schema, LENGTH_LIMITS), ...(mismatch ? [`不匹配 pattern：${pattern}`] : [])];
  },
  (value, schema) => (typeof value === "number" ? exceeded(value, schema, NUMBER_LIMITS) : []),
];

const isSame = (value: unknown, expected: unknown) => JSON.stringify(value) === JSON.stringify(expected);

function compile(pattern: string): RegExp | undefined {
  try {
    return new RegExp(pattern);
  } catch {
    // An invalid pattern, perhaps from another dialect of regular expressions, is ignored.
    return undefined;
  }
}

// --- What it holds ---------------------------------------------------------------------------------------------------

function checkObject(value: unknown, schema: Schema, path: string): OutputValidationFailure[] {
  if (!isRecord(value)) return [];
  const required = Array.isArray(schema.required) ? schema.required.filter((name) => typeof name === "string") : [];
  const missing = required.filter((name) => !Object.hasOwn(value, name));
  const properties = isRecord(schema.properties) ? schema.properties : undefined;
  const extra =
    properties && schema.additionalProperties === false
      ? Object.keys(value).filter((name) => !Object.hasOwn(properties, name))
      : [];
  return [
    ...missing.map((name) => ({ path: `${path}.${name}`, message: "缺少必填字段" })),
    ...Object.entries(properties ?? {}).flatMap(([name, member]) =>
      isRecord(member) && Object.hasOwn(value, name) ? validateSchemaValue(value[name], member, `${path}.${name}`) : [],
    ),
    ...extra.map((name) => ({ path: `${path}.${name}`, message: "不允许的额外字段" })),
  ];
}

function checkArray(value: unknown, schema: Schema, path: string): OutputValidationFailure[] {
  if (!Array.isArray(value)) return [];
  const { items } = schema;
  return [
    ...exceeded(value.length, schema, COUNT_LIMITS).map((message) => ({ path, message })),
    ...(isRecord(items) ? value.flatMap((item, index) => validateSchemaValue(item, items, `${path}[${index}]`)) : []),
  ];
}

function combine(value: unknown, { allOf, anyOf, oneOf }: Schema, path: string): OutputValidationFailure[] {
  const check = (schemas: unknown[]) =>
    schemas.filter(isRecord).map((schema) => validateSchemaValue(value, schema, path));
  const countFits = (schemas: unknown[]) => check(schemas).filter((failures) => failures.length === 0).length;
  return [
    ...(Array.isArray(allOf) ? check(allOf).flat() : []),
    ...(Array.isArray(anyOf) && countFits(anyOf) === 0 ? [{ path, message: "不满足 anyOf 中任一 schema" }] : []),
    ...(Array.isArray(oneOf) && countFits(oneOf) !== 1 ? [{ path, message: "不满足 oneOf 的唯一匹配要求" }] : []),
  ];
}
