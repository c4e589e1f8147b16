// Checks a step's result against its schema. The violations are written for a model that must repair its answer.
import { type Context, createContext, Script } from "node:vm";
import { DEFINITION_PREFIX, type JsonSchema, type JsonSchemaType, type Violation } from "./types.ts";

const DESCRIBED_LENGTH = 20;
/** A model writes both the pattern and the text, and a bad pair of them would search for years. */
const PATTERN_TIME_MS = 1000;

/** Every violation, depth first; none when the value conforms. */
export function validate(schema: JsonSchema, value: unknown): Violation[] {
  const violations: Violation[] = [];
  check(schema, value, "$", { root: schema, violations, timedOut: new Set() });
  return violations;
}

interface Checking {
  root: JsonSchema;
  violations: Violation[];
  /** Patterns that have used up their time: a list of a hundred texts must not get a hundred seconds. */
  timedOut: Set<string>;
}

function check(schema: JsonSchema, value: unknown, path: string, checking: Checking): void {
  const refuse = (expected: string, got = describeValue(value)) => {
    checking.violations.push({ path, expected, got });
  };
  if (schema.$ref !== undefined) {
    const target = resolveRef(schema.$ref, checking.root);
    if (target) check(target, value, path, checking);
    else refuse(`schema ${schema.$ref}`, "unresolved $ref");
  } else if (Object.hasOwn(schema, "const")) {
    if (!deepEqual(schema.const, value)) refuse(describeValue(schema.const));
  } else if (schema.enum) {
    if (!schema.enum.some((member) => deepEqual(member, value))) {
      refuse(`one of ${schema.enum.map(describeValue).join(", ")}`);
    }
  } else if (schema.anyOf) {
    if (!schema.anyOf.some((branch) => conforms(branch, value, checking))) {
      refuse(`one of ${schema.anyOf.length} variants`);
    }
  } else if (schema.type !== undefined && ![schema.type].flat().some((type) => matchesType(type, value))) {
    refuse([schema.type].flat().join(" | "));
  } else if (schema.type === "object") checkObject(schema, value as Record<string, unknown>, path, checking);
  else if (schema.type === "array") checkArray(schema, value as unknown[], path, checking);
  else if (typeof value === "string") checkString(schema, value, refuse, checking);
  else if (typeof value === "number") checkNumber(schema, value, refuse);
}

function conforms(schema: JsonSchema, value: unknown, checking: Checking): boolean {
  const violations: Violation[] = [];
  check(schema, value, "$", { ...checking, violations });
  return violations.length === 0;
}

function resolveRef(reference: string, root: JsonSchema): JsonSchema | undefined {
  const name = reference.startsWith(DEFINITION_PREFIX) ? reference.slice(DEFINITION_PREFIX.length) : "";
  return name ? ownSchema(root.$defs, name) : undefined;
}

/** A result may well have a property "constructor". */
function ownSchema(schemas: Record<string, JsonSchema> | undefined, name: string): JsonSchema | undefined {
  return schemas && Object.hasOwn(schemas, name) ? schemas[name] : undefined;
}

function matchesType(type: JsonSchemaType, value: unknown): boolean {
  switch (type) {
    case "string":
      return typeof value === "string";
    case "number":
    case "integer":
      return Number.isFinite(value);
    case "boolean":
      return typeof value === "boolean";
    case "null":
      return value === null;
    case "array":
      return Array.isArray(value);
    case "object":
      return isObject(value);
    default:
      return false;
  }
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

function checkObject(schema: JsonSchema, value: Record<string, unknown>, path: string, checking: Checking): void {
  const { violations } = checking;
  for (const name of schema.required ?? []) {
    if (!Object.hasOwn(value, name)) violations.push({ path: `${path}.${name}`, expected: "present", got: "missing" });
  }
  for (const [name, property] of Object.entries(value)) {
    const rule = ownSchema(schema.properties, name) ?? schema.additionalProperties ?? true;
    if (rule === false) {
      violations.push({ path: `${path}.${name}`, expected: "no additional property", got: describeValue(property) });
    } else if (rule !== true) check(rule, property, `${path}.${name}`, checking);
  }
}

function checkArray(schema: JsonSchema, value: unknown[], path: string, checking: Checking): void {
  const { minItems, maxItems } = schema;
  const got = describeValue(value);
  if (minItems !== undefined && value.length < minItems) {
    checking.violations.push({ path, expected: `at least ${minItems} items`, got });
  }
  if (maxItems !== undefined && value.length > maxItems) {
    checking.violations.push({ path, expected: `at most ${maxItems} items`, got });
  }
  for (const [index, element] of value.entries()) {
    const rule = schema.prefixItems?.[index] ?? schema.items;
    if (rule) check(rule, element, `${path}[${index}]`, checking);
  }
}

type Refuse = (expected: string, got?: string) => void;

function checkString(schema: JsonSchema, value: string, refuse: Refuse, checking: Checking): void {
  const { minLength, maxLength, pattern } = schema;
  const length = `length ${value.length}`;
  if (minLength !== undefined && value.length < minLength) refuse(`string length >= ${minLength}`, length);
  if (maxLength !== undefined && value.length > maxLength) refuse(`string length <= ${maxLength}`, length);
  if (pattern !== undefined && !matchesPattern(pattern, value, checking.timedOut)) refuse(`match /${pattern}/`);
}

function checkNumber(schema: JsonSchema, value: number, refuse: Refuse): void {
  const { minimum, maximum, exclusiveMinimum, exclusiveMaximum } = schema;
  if (schema.type === "integer" && !Number.isInteger(value)) refuse("integer");
  if (minimum !== undefined && value < minimum) refuse(`>= ${minimum}`);
  if (maximum !== undefined && value > maximum) refuse(`<= ${maximum}`);
  if (exclusiveMinimum !== undefined && !(value > exclusiveMinimum)) refuse(`> ${exclusiveMinimum}`);
  if (exclusiveMaximum !== undefined && !(value < exclusiveMaximum)) refuse(`< ${exclusiveMaximum}`);
}

let search: { script: Script; context: Context } | undefined;

/** A pattern that is no regular expression, or that takes too long, matches nothing. */
function matchesPattern(pattern: string, text: string, timedOut: Set<string>): boolean {
  if (timedOut.has(pattern)) return false;
  search ??= { script: new Script("new RegExp(pattern).test(text)"), context: createContext() };
  Object.assign(search.context, { pattern, text });
  try {
    return search.script.runInContext(search.context, { timeout: PATTERN_TIME_MS }) === true;
  } catch (error) {
    if ((error as { code?: string }).code === "ERR_SCRIPT_EXECUTION_TIMEOUT") timedOut.add(pattern);
    return false;
  } finally {
    search.context.text = "";
  }
}

export function describeValue(value: unknown): string {
  if (value === null) return "null";
  if (Array.isArray(value)) return `array(${value.length})`;
  if (typeof value === "string") {
    return `string ${JSON.stringify(value.length > DESCRIBED_LENGTH ? `${value.slice(0, DESCRIBED_LENGTH)}…` : value)}`;
  }
  if (typeof value === "number" || typeof value === "boolean") return `${typeof value} ${value}`;
  return typeof value;
}

export function deepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((element, index) => deepEqual(element, b[index]));
  }
  if (!isObject(a) || !isObject(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length && keys.every((key) => Object.hasOwn(b, key) && deepEqual(a[key], b[key]))
  );
}
