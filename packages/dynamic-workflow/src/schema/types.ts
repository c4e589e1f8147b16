// The part of JSON Schema that the emitter writes and the validator reads.

export type JsonSchemaType = "string" | "number" | "integer" | "boolean" | "null" | "array" | "object";

export interface JsonSchema {
  $ref?: string;
  /** Read only on the root. */
  $defs?: Record<string, JsonSchema>;
  const?: unknown;
  enum?: unknown[];
  anyOf?: JsonSchema[];
  type?: JsonSchemaType | JsonSchemaType[];
  required?: string[];
  properties?: Record<string, JsonSchema>;
  additionalProperties?: boolean | JsonSchema;
  items?: JsonSchema;
  prefixItems?: JsonSchema[];
  minItems?: number;
  maxItems?: number;
  minLength?: number;
  maxLength?: number;
  pattern?: string;
  minimum?: number;
  maximum?: number;
  exclusiveMinimum?: number;
  exclusiveMaximum?: number;
  /** These three only inform the model. */
  description?: string;
  format?: string;
  default?: unknown;
}

/** What an ask is answered with: the reply's text, or a value that fits the schema. */
export type AskSpec = { typed: false } | { typed: true; schema: JsonSchema };

export interface Violation {
  /** Like `$.items[2].name`. */
  path: string;
  expected: string;
  got: string;
}

export const DEFINITION_PREFIX = "#/$defs/";
