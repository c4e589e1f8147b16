// Checks arguments for tools that must not run with arguments that don't match their schema, or with an empty text.
import type { Static, TSchema } from "typebox";

export async function checkArguments<Schema extends TSchema>(schema: Schema, input: unknown): Promise<Static<Schema>> {
  const { Check, Errors } = await import("typebox/value");
  if (Check(schema, input)) return input as Static<Schema>;
  const [{ instancePath = "", message = "" } = {}] = Errors(schema, input);
  throw new Error(`参数无效：${`${instancePath.slice(1)} ${message}`.trim()}`);
}

export function assertNonBlank(value: unknown, field: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (!text) throw new Error(`${field} 不能为空`);
  return text;
}
