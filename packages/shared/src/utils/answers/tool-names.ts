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

/** Reads a text as a list or an object where the tool wants one. The same record if there is nothing to change. */
export function readArguments(tool: OfferedTool, given: Arguments): Arguments {
  const properties = propertiesOf(tool);
  const changed = Object.entries(given).flatMap(([name, value]) => {
    const { type } = isRecord(properties[name]) ? properties[name] : {};
    if (typeof value !== "string" || (type !== "array" && type !== "object")) return [];
    const read = parseJson(value);
    const isMeant = type === "array" ? Array.isArray(read) : isRecord(read);
    return isMeant ? [[name, read] as const] : [];
  });
  return changed.length > 0 ? { ...given, ...Object.fromEntries(changed) } : given;
}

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
