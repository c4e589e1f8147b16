import { Type as Library } from "typebox";
import { expect, test } from "vitest";
import { Type } from "./parameter-types.ts";

test("parameters are told to models as TypeBox tells them", () => {
  const build = (type: typeof Type) => {
    const page = type.Optional(type.Integer({ minimum: 1, description: "页码" }));
    return type.Object(
      {
        ...{ page, size: type.Number(), all: type.Optional(type.Boolean({ default: false })) },
        mode: type.Enum(["a", "b"], { type: "string" }),
        steps: type.Array(type.Union([type.Object({ kind: type.Literal("x") }), type.Object({ page })]), {
          maxItems: 4,
        }),
        free: type.Unsafe<string>({ type: ["string", "null"] }),
        text: type.String({ minLength: 1 }),
      },
      { additionalProperties: false },
    );
  };
  expect(JSON.stringify(build(Type))).toBe(JSON.stringify(build(Library)));
});
