// What steps and actors are called in the graphs. These are labels only: the name that identifies an actor within a
// run is found in `checks/actor-names.ts`.
import ts from "typescript-api";
import { isActorCall } from "./symbols.ts";
import { literalText } from "./syntax.ts";

/** The fixed ends of a name that is made from a template. */
export interface LabelPattern {
  head?: string;
  tail?: string;
}

export function askLabel(receiver: ts.Expression, checker: ts.TypeChecker): string {
  if (ts.isIdentifier(receiver)) return receiver.text;
  return (isActorCall(receiver, checker) ? literalText(receiver.arguments[0]) : undefined) ?? "ask";
}

export function askLabelPattern(receiver: ts.Expression, checker: ts.TypeChecker): LabelPattern | undefined {
  return isActorCall(receiver, checker) ? actorNamePattern(receiver) : undefined;
}

/** The literal name, or else that of the variable which the call initialises. */
export function actorName(call: ts.CallExpression): string | undefined {
  const { parent } = call;
  const variable = ts.isVariableDeclaration(parent) && ts.isIdentifier(parent.name) ? parent.name.text : undefined;
  return literalText(call.arguments[0]) ?? variable;
}

export function actorNamePattern(call: ts.CallExpression): LabelPattern | undefined {
  const [name] = call.arguments;
  if (!name || !ts.isTemplateExpression(name)) return undefined;
  const head = meaningfulAffix(name.head.text);
  const tail = meaningfulAffix(name.templateSpans.at(-1)!.literal.text);
  return head || tail ? { ...(head && { head }), ...(tail && { tail }) } : undefined;
}

export function worldReadLabel(op: string, firstArgument: ts.Expression | undefined): string {
  const text = literalText(firstArgument);
  return text === undefined ? op : `${op} ${text}`;
}

function meaningfulAffix(text: string): string | undefined {
  return /[\p{L}\p{N}]/u.test(text) ? text.trim() : undefined;
}
