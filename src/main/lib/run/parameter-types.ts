// Builds the JSON schemas of tool parameters, typed by TypeBox. That library has some 600 modules, which would hold the
// core at the first message of a day; it is loaded only where arguments are checked.
import type { TSchema, Type as TypeBox } from "typebox";

type Builders = Pick<
  typeof TypeBox,
  | "Array"
  | "Boolean"
  | "Enum"
  | "Integer"
  | "Literal"
  | "Number"
  | "Object"
  | "Optional"
  | "String"
  | "Union"
  | "Unsafe"
>;

const optional = new WeakSet<object>();
const ofType = (type: string) => (options?: object) => ({ type, ...options });

export const Type = {
  Array: (items: TSchema, options?: object) => ({ type: "array", items, ...options }),
  Boolean: ofType("boolean"),
  Enum: (values: readonly unknown[], options?: object) => ({ enum: values, ...options }),
  Integer: ofType("integer"),
  Literal: (value: unknown, options?: object) => ({ type: typeof value, const: value, ...options }),
  Number: ofType("number"),
  Object(properties: Record<string, TSchema>, options?: object) {
    const required = Object.keys(properties).filter((name) => !optional.has(properties[name]!));
    return { type: "object", ...(required.length > 0 && { required }), properties, ...options };
  },
  Optional(schema: TSchema) {
    const copy = { ...schema };
    optional.add(copy);
    return copy;
  },
  String: ofType("string"),
  Union: (anyOf: readonly TSchema[], options?: object) => ({ anyOf, ...options }),
  Unsafe: (schema: TSchema) => schema,
} as unknown as Builders;
