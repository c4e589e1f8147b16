// Finds the tool that a model means, and reads its arguments as they were meant.
import { isRecord } from "../is-record.ts";
import { parseJson } from "../parse-json.ts";

export interface OfferedTool {
  name: string;
  /** A JSON schema of an object. */
  parameters?: unknown;
}

/** The name without what some models and chat templates write around it. */
const bare = (name: string): string =>
  name
    .replace(/<\|[\s\S]*$/, "")
    .trim()
    .replace(/^(?:functions?|tools?|default_api)[.:/]/i, "")
    .toLowerCase();

/** The tool of this name, or the only one whose name differs no more than in case, prefix or tail. */
export function findTool<Tool extends OfferedTool>(name: string, tools: readonly Tool[]): Tool | undefined {
  const exact = tools.find((tool) => tool.name === name);
  if (exact) return exact;
  const alike = tools.filter((tool) => bare(tool.name) === bare(name));
  return alike.length === 1 ? alike[0] : undefined;
}

type Arguments = Record<string, unknown>;

const propertiesOf = ({ parameters }: OfferedTool): Record<string, unknown> =>
  isRecord(parameters) && isRecord(parameters.properties) ? parameters.properties : {};

/**
 * Reads a text as a list or an object where the tool wants one, and leaves out "" and null where neither can be meant. The
 * same record if there is nothing to change.
 */
export function readArguments({ parameters }: OfferedTool, given: Arguments): Arguments {
  return readValue(given, formsOf(parameters, parameters), parameters) as Arguments;
}

function readValue(given: unknown, forms: readonly Schema[], root: unknown): unknown {
  const read = typeof given === "string" && !allows(forms, "string") ? parseJson(given) : undefined;
  const isMeant = typeof read === "object" && read !== null && allows(forms, typeOf(read));
  const value = isMeant ? read : given;
  if (Array.isArray(value)) {
    const items = forms.flatMap((form) => (isRecord(form.items) ? formsOf(form.items, root) : []));
    const changed = value.map((item) => readValue(item, items, root));
    return changed.some((item, index) => item !== value[index]) ? changed : value;
  }
  if (!isRecord(value)) return value;
  const entries = Object.entries(value).flatMap(([name, member]) => {
    const wanted = forms.flatMap(({ properties }) =>
      isRecord(properties) && Object.hasOwn(properties, name) ? formsOf(properties[name], root) : [],
    );
    if ((member === "" || member === null) && !allows(wanted, typeOf(member))) return [];
    return [[name, readValue(member, wanted, root)] as const];
  });
  const isSame = entries.length === Object.keys(value).length && entries.every(([name, read]) => read === value[name]);
  return isSame ? value : Object.fromEntries(entries);
}

type Schema = Record<string, unknown>;

/** References may lead back to themselves. */
const DEEPEST = 5;

/** The forms that a value may have. One that says nothing allows any. */
function formsOf(schema: unknown, root: unknown, depth = 0): Schema[] {
  if (!isRecord(schema) || depth > DEEPEST) return [{}];
  if (typeof schema.$ref === "string") return formsOf(findDefinition(schema.$ref, root), root, depth + 1);
  const { type, anyOf = schema.oneOf } = schema;
  if (type !== undefined || !Array.isArray(anyOf)) return [schema];
  return anyOf.flatMap((one) => formsOf(one, root, depth + 1));
}

const findDefinition = (reference: string, root: unknown): unknown =>
  reference
    .split("/")
    .slice(1)
    .reduce<unknown>((place, name) => (isRecord(place) ? place[name] : undefined), root);

/** Without any form, nothing is known. */
const allows = (forms: readonly Schema[], type: string): boolean =>
  forms.length === 0 ||
  forms.some((form) => {
    if (form.type === undefined || (type === "null" && form.nullable === true)) return true;
    return Array.isArray(form.type) ? form.type.includes(type) : form.type === type;
  });

const typeOf = (value: unknown): string => (value === null ? "null" : Array.isArray(value) ? "array" : typeof value);

/** Reads arguments that were written as texts, such as numbers. */
export function readTexts(tool: OfferedTool, given: Record<string, string>): Arguments {
  const properties = propertiesOf(tool);
  const entries = Object.entries(given).map(([name, text]) => {
    const { type } = isRecord(properties[name]) ? properties[name] : {};
    const read = type === undefined || type === "string" ? undefined : parseJson(text);
    return [name, read ?? text] as const;
  });
  return Object.fromEntries(entries);
}

/** The arguments that the tool needs and doesn't get. */
export function missingArguments({ parameters }: OfferedTool, given: Arguments): string[] {
  const required = isRecord(parameters) && Array.isArray(parameters.required) ? parameters.required : [];
  return required.map(String).filter((name) => given[name] === undefined);
}
