// The common form of all tools that answer in JSON.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { Static, TObject, TProperties } from "typebox";
import { createJsonToolResult } from "../adapters/tools/tool-results.ts";
import { Type } from "../run/parameter-types.ts";

interface JsonTool<Properties extends TProperties> {
  /** The name without the prefix of its family. */
  name: string;
  label: string;
  description: string;
  parameters: Properties;
  /** The arguments have been checked. The result is sent to the model as JSON. */
  run(args: Static<TObject<Properties>>, call: { id: string; signal?: AbortSignal }): unknown;
}

export function jsonToolFamily(prefix: string) {
  return <Properties extends TProperties>(tool: JsonTool<Properties>): CustomToolDefinition => ({
    name: prefix + tool.name,
    label: tool.label,
    description: tool.description,
    parameters: Type.Object(tool.parameters),
    async execute(id, input, signal) {
      const reply = await tool.run(input as Static<TObject<Properties>>, { id, signal });
      // Names that begin with "__" are the core's own.
      const unknown = Object.keys(input).filter((name) => !Object.hasOwn(tool.parameters, name) && !/^__/.test(name));
      // The answer names ignored arguments, which would otherwise seem to have had an effect.
      const isNamed = unknown.length > 0 && isRecord(reply);
      return createJsonToolResult(isNamed ? { ...reply, ignored_arguments: unknown } : reply);
    },
  });
}

export const text = (description: string) => Type.String({ description });
export const optionalText = (description: string) => Type.Optional(text(description));
export const textList = (description: string) => Type.Array(Type.String(), { description });
export const oneOf = <Value extends string>(values: readonly Value[], description?: string) =>
  Type.Unsafe<Value>(Type.String({ enum: values, description }));
