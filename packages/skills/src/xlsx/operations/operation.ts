// What an operation on a workbook is: one record in the list of its family, which says all that there is to know of it.
import * as z from "zod/mini";
import { position } from "../../shared/operations.ts";
import type { Editing } from "./editing.ts";

type Fields = Record<string, z.ZodMiniType>;
/** As an agent writes it, once it has been checked. */
type Given<Name extends string, Own extends Fields> = z.output<
  z.ZodMiniObject<{ op: z.ZodMiniLiteral<Name> } & Own, z.core.$strict>
>;

interface Rules<Name extends string, Own extends Fields> {
  fields: Own;
  /**
   * What has to be done before it. "results": the formulas of the sheet that it reads, `from`, have theirs. "settled": so have
   * all others, and the looks that waited for them are made; for what moves cells or names sheets, and for looks on top.
   */
  needs: "nothing" | "settled" | (Own extends { from: typeof text } ? "results" : never);
  /** Whether formulas may give something else after it. Over a long table, working them out takes minutes. */
  changesValues: boolean;
  /** Gives the line that tells the agent what has been done. */
  apply(editing: Editing, given: Given<Name, Own>): string;
}

/** `name` is its "op". */
export function operation<const Name extends string, Own extends Fields>(name: Name, rules: Rules<Name, Own>) {
  return { name, schema: z.strictObject({ op: z.literal(name), ...rules.fields }), ...rules };
}

export const text = z.string();
export const scalar = z.union([text, z.number(), z.boolean(), z.null()]);
export type Scalar = z.output<typeof scalar>;
/** Where it can't be found by itself: the row with the names of a table's columns. */
export const header = z.optional(position);
