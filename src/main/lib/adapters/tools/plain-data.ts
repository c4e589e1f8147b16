// Tool results and inputs as plain JSON data, so that they can be stored and sent to other processes whatever a tool
// returned. Nothing is refused: what JSON cannot hold is replaced by a note or by null.

import { minuteText } from "@velmora/shared/utils/minute-text.ts";

/** A JSON-safe copy of any value. */
export function normalizePiToolResultDetails(value: unknown): unknown {
  return normalize(value, new Set());
}

/** The form of a tool result whose text is its payload. For the model, times are dates. */
export function serializePiToolResultPayload(value: unknown): { details: unknown; text: string } {
  const details = normalizePiToolResultDetails(value);
  return { details, text: JSON.stringify(details, tellTime) };
}

/** What an `…At` of our records may hold, from 2001 on. */
const FIRST_TIME = 1e12;

function tellTime(key: string, value: unknown): unknown {
  return key.endsWith("At") && typeof value === "number" && value > FIRST_TIME ? minuteText(value) : value;
}

/** `path` holds the objects around this value: a value reached twice by different ways is copied twice. */
function normalize(value: unknown, path: Set<object>): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) ? value : null;
    case "bigint":
      return value.toString();
    case "object":
      break;
    default:
      return null;
  }
  if (value === null) return null;
  if (path.has(value)) return "[Circular]";
  const isList = Array.isArray(value);
  if (!isList && !isPlainRecord(value)) return "[Unsupported object]";

  path.add(value);
  const copy = isList ? Array.from(value, (item) => normalize(item, path)) : normalizeRecord(value, path);
  path.delete(value);
  return copy;
}

function normalizeRecord(record: object, path: Set<object>): Record<string, unknown> {
  const entries = Object.entries(Object.getOwnPropertyDescriptors(record))
    .filter(([, member]) => member.enumerable)
    .map(([key, member]) => [key, "value" in member ? normalize(member.value, path) : "[Accessor]"] as const);
  // `fromEntries` defines members, so that a key such as "__proto__" stays an ordinary one.
  return Object.fromEntries(entries);
}

/** Also for records of another realm, such as those that a script of the agent made. */
function isPlainRecord(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}
