// Parameter schemas of the tools that every agent process builds, as plain records: a schema library would cost each
// message a good part of its start-up time.

type Schema = object;

export const text = (description?: string): Schema => ({ type: "string", ...(description && { description }) });

export const flag = (description: string): Schema => ({ type: "boolean", description });

export const list = (items: Schema, description?: string): Schema => ({
  type: "array",
  items,
  ...(description && { description }),
});

export const oneOf = (values: readonly string[]): Schema => ({ type: "string", enum: values });

export function object(required: Record<string, Schema>, optional: Record<string, Schema> = {}): Schema {
  return { type: "object", properties: { ...required, ...optional }, required: Object.keys(required) };
}
