import type { JsonSchema } from "@velmora/dynamic-workflow/schema/types.ts";
import { validate } from "@velmora/dynamic-workflow/schema/validate.ts";

/** Checks the argument `result` of a tool call. The error lists every violation, for the model to correct. */
export function assertValidResult(schema: JsonSchema, input: unknown): void {
  const violations = validate(schema, (input as { result?: unknown } | null)?.result);
  if (violations.length > 0) throw new Error(JSON.stringify(violations));
}
