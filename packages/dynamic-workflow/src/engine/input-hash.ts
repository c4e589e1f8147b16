// Hashes by which a resumed run checks that the script still asks for the same things. They are stored in journals, so
// their calculation must not change.
import { WorkflowError } from "./errors.ts";
import { type InstanceRef, refToString } from "./types.ts";

/** JSON without white space and with sorted keys. */
export function canonicalJson(value: unknown): string {
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(",")}]`;
  const fields = Object.entries(value)
    .filter(([, field]) => field !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, field]) => `${JSON.stringify(key)}:${canonicalJson(field)}`);
  return `{${fields.join(",")}}`;
}

/** Differs from the usual FNV-1a: there is one multiplication for each UTF-16 unit, not for each byte. */
export function fnv1a(text: string): string {
  let hash = 2_166_136_261;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    hash = Math.imul(hash ^ (unit & 255) ^ (unit >> 8), 16_777_619);
  }
  return (hash >>> 0).toString(16).padStart(8, "0");
}

export function inputHash(value: unknown): string {
  return fnv1a(canonicalJson(value));
}

export function hashMismatch(instance: InstanceRef, expected: string, got: string): WorkflowError {
  const message = `Replay hit at ${refToString(instance)} but inputHash differs (expected ${expected}, got ${got}): the script is not deterministic, so the journal cannot be replayed.`;
  return new WorkflowError("InputHashMismatch", message, { mismatch: { expected, got } });
}
