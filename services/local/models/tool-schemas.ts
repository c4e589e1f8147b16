// Corrects the schemas of tools, so that no provider refuses the whole request because of one. MCP servers may send
// anything. The tool itself still checks what is removed here.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

export type Schema = Record<string, unknown>;

/** Rules that only some providers have. */
export interface SchemaTaste {
  /** Gemini supports few keywords, and no references. */
  isPlain?: boolean;
  /** Kimi expects the type inside the alternatives and not beside them. */
  hasTypesWithin?: boolean;
  /** Servers for models of one's own turn all schemas into one grammar, and print them with the model's template. */
  isForTemplates?: boolean;
  /** What may be anything stays so. Some templates want a type for it, and the model then sends only texts. */
  takesAnything?: boolean;
}

const TYPES = ["string", "number", "integer", "boolean", "object", "array", "null"];
const GROUPS = ["properties", "patternProperties", "$defs", "definitions"];
const ALTERNATIVES = ["anyOf", "oneOf", "allOf"];

/** Corrects the schema of a tool's input, which is always an object. */
export function mendToolSchema(schema: unknown, taste: SchemaTaste = {}): Schema {
  const root = isRecord(schema) ? schema : {};
  const { anyOf: _any, oneOf: _one, allOf: _all, enum: _enum, not: _not, ...rest } = root;
  const mended = mend({ ...rest, type: "object", properties: isRecord(rest.properties) ? rest.properties : {} }, root);
  const simple = taste.isForTemplates ? makeSimple(mended, mended, taste) : mended;
  return taste.isPlain ? makePlain(simple, simple, 0) : taste.hasTypesWithin ? moveTypes(simple) : simple;
}

function mend(schema: unknown, root: Schema): Schema {
  if (!isRecord(schema)) return {};
  const result: Schema = { ...schema };
  const keep = (name: string, isFine: boolean) => {
    if (!isFine) delete result[name];
  };
  keep("type", isType(schema.type));
  // In an old form, each property contains true or false instead.
  keep("required", isListOfTexts(schema.required));
  keep("enum", Array.isArray(schema.enum) && schema.enum.length > 0);
  keep("description", typeof schema.description === "string");
  keep("$ref", typeof schema.$ref === "string" && resolve(schema.$ref, root) !== undefined);
  for (const name of GROUPS) {
    const group = schema[name];
    keep(name, isRecord(group));
    if (isRecord(group)) result[name] = mendEach(group, root);
  }
  for (const name of ALTERNATIVES) {
    const parts = schema[name];
    keep(name, Array.isArray(parts) && parts.length > 0);
    if (name in result) result[name] = (parts as unknown[]).map((part) => mend(part, root));
  }
  if (isRecord(schema.additionalProperties)) result.additionalProperties = mend(schema.additionalProperties, root);
  // In an old form, this is a list with one schema for each position. Some providers refuse arrays without it.
  if (Array.isArray(schema.items)) result.items = mend(schema.items[0], root);
  else if ("items" in schema || schema.type === "array") result.items = mend(schema.items, root);
  return result;
}

const mendEach = (group: Schema, root: Schema): Schema =>
  Object.fromEntries(Object.entries(group).map(([name, part]) => [name, mend(part, root)]));

const isType = (type: unknown) =>
  Array.isArray(type) ? type.length > 0 && type.every((one) => TYPES.includes(one)) : TYPES.includes(type as string);

const isListOfTexts = (value: unknown) => Array.isArray(value) && value.every((item) => typeof item === "string");

/** Finds the target of a reference within the schema. */
function resolve(reference: string, root: Schema): unknown {
  if (!reference.startsWith("#")) return undefined;
  let place: unknown = root;
  for (const step of reference.split("/").slice(1)) {
    const name = decodeURIComponent(step).replaceAll("~1", "/").replaceAll("~0", "~");
    place = isRecord(place) ? place[name] : undefined;
  }
  return place;
}

function moveTypes(schema: Schema): Schema {
  const result = mapParts(schema, moveTypes);
  const { type, anyOf } = result;
  if (!type || !Array.isArray(anyOf)) return result;
  const { type: _moved, ...rest } = result;
  return { ...rest, anyOf: anyOf.map((part) => ({ type, ...part })) };
}

function mapParts(schema: Schema, change: (part: Schema) => Schema): Schema {
  return Object.fromEntries(
    Object.entries(schema).map(([name, value]) => {
      if (GROUPS.includes(name) && isRecord(value)) {
        return [name, Object.fromEntries(Object.entries(value).map(([key, part]) => [key, change(part as Schema)]))];
      }
      if (ALTERNATIVES.includes(name)) return [name, (value as Schema[]).map(change)];
      return [name, (name === "items" || name === "additionalProperties") && isRecord(value) ? change(value) : value];
    }),
  );
}

/** Grammars with these become too long, or can't be written. */
const SIZES = ["minLength", "maxLength", "minItems", "maxItems", "pattern"];

const SAY_NO_TYPE = ["title", "description", "default", "examples"];

/** Leaves out the sizes, and gives each part one type. Choices are a list of values, and no alternatives. */
function makeSimple(schema: Schema, root: Schema, taste: SchemaTaste): Schema {
  const sized = Object.entries(schema).filter(([name]) => !SIZES.includes(name));
  const parts = mapParts(Object.fromEntries(sized), (part) => makeSimple(part, root, taste));
  const { anyOf, oneOf, ...rest } = parts;
  const alternatives = ((anyOf ?? oneOf) as Schema[] | undefined)?.filter(({ type }) => type !== "null");
  const choices = alternatives?.map(({ const: only, enum: some }) => (only === undefined ? some : [only])) ?? [];
  const result =
    alternatives?.length === 1
      ? { ...alternatives[0], ...rest }
      : choices.length > 0 && choices.every(Array.isArray)
        ? { ...rest, enum: choices.flat() }
        : parts;
  const isAnything = Object.keys(result).every((name) => SAY_NO_TYPE.includes(name));
  return isAnything && taste.takesAnything ? result : { ...result, type: typeOf(result, root, 0) };
}

/** If several types are possible, the one that can say them all. */
function typeOf(schema: Schema, root: Schema, references: number): string {
  const { type, enum: choices, const: only, $ref, anyOf, oneOf, allOf, properties, items } = schema;
  const inner = (part: unknown) => typeOf(isRecord(part) ? part : {}, root, references + 1);
  const widest = (types: string[]) =>
    types.includes("string") ? "string" : (types.find((one) => one !== "null") ?? "null");
  const types = [type].flat().filter((one) => typeof one === "string");
  if (types.length > 0) return widest(types);
  const value = only ?? (choices as unknown[] | undefined)?.find((choice) => choice !== null);
  if (value !== undefined) return typeof value;
  if (typeof $ref === "string" && references < DEEPEST_REFERENCE) return inner(resolve($ref, root));
  const alternatives = anyOf ?? oneOf ?? allOf;
  if (Array.isArray(alternatives) && references < DEEPEST_REFERENCE) return widest(alternatives.map(inner));
  return isRecord(properties) ? "object" : items ? "array" : "string";
}

const PLAIN_WORDS = [
  "type",
  "title",
  "description",
  "nullable",
  "enum",
  "required",
  "minItems",
  "maxItems",
  "minLength",
  "maxLength",
  "pattern",
  "minimum",
  "maximum",
];
const PLAIN_FORMATS = ["enum", "date-time"];
/** Limited, since references may be circular. */
const DEEPEST_REFERENCE = 5;

function makePlain(schema: Schema, root: Schema, references: number): Schema {
  if (typeof schema.$ref === "string") {
    const { $ref, ...beside } = schema;
    const target = references < DEEPEST_REFERENCE ? resolve($ref, root) : undefined;
    return makePlain({ ...(isRecord(target) ? target : { type: "object" }), ...beside }, root, references + 1);
  }
  const plain = (part: unknown) => makePlain(part as Schema, root, references);
  const merged: Schema = Object.assign({}, schema, ...((schema.allOf as Schema[] | undefined) ?? []));
  const { properties, items, const: only, anyOf, oneOf, format } = merged;
  const result = Object.fromEntries(Object.entries(merged).filter(([name]) => PLAIN_WORDS.includes(name)));
  if (Array.isArray(result.type)) {
    const types = result.type.filter((type) => type !== "null");
    if (types.length < result.type.length) result.nullable = true;
    result.type = types[0] ?? "string";
  }
  if (only !== undefined) result.enum = [only];
  if (Array.isArray(result.enum)) {
    // Gemini only accepts texts as values.
    if (result.enum.every((choice) => typeof choice === "string")) result.type ??= "string";
    else delete result.enum;
  }
  if (PLAIN_FORMATS.includes(format as string)) result.format = format;
  if (isRecord(properties)) {
    result.properties = Object.fromEntries(Object.entries(properties).map(([name, part]) => [name, plain(part)]));
  }
  if (Array.isArray(result.required)) {
    result.required = result.required.filter((name) => isRecord(properties) && name in properties);
  }
  if (items !== undefined) result.items = plain(items);
  const alternatives = anyOf ?? oneOf;
  if (Array.isArray(alternatives)) result.anyOf = alternatives.map(plain);
  return result;
}
