// For tools that must not act on arguments that break their schema.
import type { Static, TSchema } from "typebox";

export async function checkArguments<Schema extends TSchema>(schema: Schema, input: unknown): Promise<Static<Schema>> {
  const { Check, Errors } = await import("typebox/value");
  if (Check(schema, input)) return input as Static<Schema>;
  const [{ instancePath = "", message = "" } = {}] = Errors(schema, input);
  throw new Error(`参数无效：${`${instancePath.slice(1)} ${message}`.trim()}`);
}
