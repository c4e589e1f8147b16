// The type of the value that each site gives, as a text for the graphs' nodes and edges.
import ts from "typescript-api";
import type { WorkflowProgram } from "../compiler/program.ts";
import { provisionalFanoutId, type SiteTable } from "./site-table.ts";
import { typeArguments } from "./symbols.ts";

const UNINFORMATIVE = new Set(["any", "unknown", "never", "void"]);
/** How many array layers are peeled from a fan-out's type. */
const FANOUT_UNWRAP_CAP = 8;

export interface SiteValueTypes {
  siteType: Map<string, string>;
  /** For a join of an array literal: one entry for each element. */
  joinPortTypes: Map<string, (string | undefined)[]>;
}

export function computeArtifactTypes({ checker }: WorkflowProgram, table: SiteTable): SiteValueTypes {
  const types: SiteValueTypes = { siteType: new Map(), joinPortTypes: new Map() };
  const record = (id: string, text: string | undefined) => text && types.siteType.set(id, text);
  const awaited = (type: ts.Type) => checker.getAwaitedType(type) ?? type;
  const textOf = (type: ts.Type) => {
    const text = checker.typeToString(type, undefined, ts.TypeFormatFlags.NoTruncation);
    return UNINFORMATIVE.has(text) ? undefined : text;
  };
  const written = (node: ts.TypeNode) => textOf(checker.getTypeFromTypeNode(node));
  const resultOf = (node: ts.Expression) => textOf(awaited(checker.getTypeAtLocation(node)));

  /** A list of promises reads as the list of their values. */
  const fanOutText = (call: ts.Expression) => {
    const whole = awaited(checker.getTypeAtLocation(call));
    let inner = whole;
    let layers = 0;
    for (; layers < FANOUT_UNWRAP_CAP && checker.isArrayType(inner); layers++) {
      inner = awaited(typeArguments(inner, checker)[0]!);
    }
    const text = textOf(inner);
    if (layers === 0 || text === undefined) return textOf(whole);
    return (/\s[|&]\s/.test(text) ? `(${text})` : text) + "[]".repeat(layers);
  };

  for (const { id, call } of table.asks) {
    record(id, call.typeArguments?.[0] ? written(call.typeArguments[0]) : resultOf(call));
  }
  for (const { id, call } of table.worldReads) record(id, resultOf(call));
  for (const { id, body, typeArg } of table.holes) if (!body && typeArg) record(id, written(typeArg));
  for (const { id, call, arg } of table.joins) {
    record(id, resultOf(call));
    if (arg && ts.isArrayLiteralExpression(arg)) types.joinPortTypes.set(id, arg.elements.map(resultOf));
  }
  for (const candidate of table.iterations) {
    if (candidate.form === "array-method") record(provisionalFanoutId(candidate.order), fanOutText(candidate.call));
  }
  return types;
}
