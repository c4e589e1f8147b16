// How a library call runs the function that is passed to it. The site collector, the data flow and the order trace all
// read this one table.
import ts from "typescript-api";
import type { WorkflowProgram } from "../compiler/program.ts";
import { isFacadeName, isGlobalLibValue, isScriptDeclared } from "./symbols.ts";

export interface CallbackSemantics {
  /** The arguments that hold callbacks. */
  callbacks: number[];
  /** The callback certainly runs; otherwise it may not. */
  entered: boolean;
  /** It runs on a strand of its own, after the receiver has settled or on a timer. */
  deferred?: boolean;
  multiplicity: "each" | "once";
  label: string;
  /** For "each": the collection, and the parameters that get an element, the collection and the accumulator. */
  iterated?: ts.Expression;
  elementParams?: number[];
  wholeParams?: number[];
  accumulatorParam?: number;
}

/** What is assumed for a function that is passed to any other call. */
export const DEFAULT_CALLBACK_SEMANTICS = { entered: false, multiplicity: "once" } as const;

type Parameters = Pick<CallbackSemantics, "elementParams" | "wholeParams" | "accumulatorParam">;

const PER_ELEMENT: Parameters = { elementParams: [0], wholeParams: [2] };
const REDUCING: Parameters = { elementParams: [1], wholeParams: [3], accumulatorParam: 0 };

const EACH_METHODS = new Map<string, Parameters>([
  ["map", PER_ELEMENT],
  ["flatMap", PER_ELEMENT],
  ["forEach", PER_ELEMENT],
  ["filter", PER_ELEMENT],
  ["some", PER_ELEMENT],
  ["every", PER_ELEMENT],
  ["find", PER_ELEMENT],
  ["findIndex", PER_ELEMENT],
  ["findLast", PER_ELEMENT],
  ["findLastIndex", PER_ELEMENT],
  ["reduce", REDUCING],
  ["reduceRight", REDUCING],
  ["sort", { elementParams: [0, 1], wholeParams: [] }],
]);

const ONCE_METHODS = new Map([
  ["then", { callbacks: [0, 1], entered: false }],
  ["catch", { callbacks: [0], entered: false }],
  ["finally", { callbacks: [0], entered: true }],
]);

const ONCE_GLOBALS = new Set(["setTimeout", "setInterval", "setImmediate", "queueMicrotask"]);

export function callbackSemanticsOf(
  call: ts.CallExpression | ts.NewExpression,
  workflow: WorkflowProgram,
): CallbackSemantics | undefined {
  const callee = call.expression;
  if (ts.isNewExpression(call)) {
    return call.arguments?.length && isGlobalLibValue(callee, "Promise", workflow) ? runAtOnce("Promise") : undefined;
  }
  if (ts.isPropertyAccessExpression(callee)) return methodSemantics(call, callee, workflow);
  if (!ts.isIdentifier(callee)) return undefined;
  if (ONCE_GLOBALS.has(callee.text) && isGlobalLibValue(callee, callee.text, workflow)) {
    return { callbacks: [0], deferred: true, entered: false, label: callee.text, multiplicity: "once" };
  }
  return isFacadeName(callee, "future", workflow.checker) ? runAtOnce("future") : undefined;
}

function runAtOnce(label: string): CallbackSemantics {
  return { callbacks: [0], entered: true, label, multiplicity: "once" };
}

function methodSemantics(
  call: ts.CallExpression,
  { name, expression: receiver }: ts.PropertyAccessExpression,
  workflow: WorkflowProgram,
): CallbackSemantics | undefined {
  if (isScriptDeclared(name, workflow)) return undefined;
  const label = name.text;
  const each = { entered: false, label, multiplicity: "each" } as const;
  if (label === "from" && call.arguments.length >= 2 && isGlobalLibValue(receiver, "Array", workflow)) {
    return { ...each, callbacks: [1], iterated: call.arguments[0], elementParams: [0], wholeParams: [] };
  }
  const parameters = EACH_METHODS.get(label);
  if (parameters) return { ...each, callbacks: [0], iterated: receiver, ...parameters };
  const once = ONCE_METHODS.get(label);
  return once && { ...once, deferred: true, label, multiplicity: "once" };
}
