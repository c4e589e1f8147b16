// Which live value an expression denotes, for those who write into it or share it.
import ts from "typescript-api";
import { literalKey, unwrap } from "../syntax.ts";
import { instanceNamedBy, selfInstance } from "./class-lookup.ts";
import type { Evaluator } from "./evaluator.ts";
import type { RegisteredFunction, TaintState } from "./state.ts";
import { type AbstractValue, addAlias, inherit, liveField } from "./values.ts";

/** With `create`, missing fields on the way are made. It evaluates nothing. */
export function resolvePlace(state: TaintState, expression: ts.Expression, create = false): AbstractValue | undefined {
  const node = unwrap(expression);
  if (ts.isIdentifier(node)) return instanceNamedBy(state, node) ?? state.envSlot(node);
  if (ts.isBinaryExpression(node) && node.operatorToken.kind === ts.SyntaxKind.CommaToken) {
    return resolvePlace(state, node.right, create);
  }
  if (ts.isAwaitExpression(node)) {
    const place = resolvePlace(state, node.expression, create);
    return place && thenFunctions(state, place).length === 0 ? place : undefined;
  }
  if (isAccess(node)) {
    const key = accessedKey(node);
    if (key === undefined) return undefined;
    const container = resolvePlace(state, node.expression, create);
    return container && (create || container.fields.has(key)) ? extractField(state, container, key) : undefined;
  }
  if (ts.isConditionalExpression(node)) return conditionalPlace(state, node, create);
  return state.sites.joins.has(node) ? state.placeOf(node) : selfInstance(state, node);
}

export function isAccess(node: ts.Node): node is ts.AccessExpression {
  return ts.isPropertyAccessExpression(node) || ts.isElementAccessExpression(node);
}

/** Nothing for a computed key. */
export function accessedKey(node: ts.AccessExpression): string | undefined {
  return ts.isPropertyAccessExpression(node) ? node.name.text : literalKey(node.argumentExpression);
}

/**
 * The field as a place. Whoever shares it no longer reads through the container, so it gets what holds for the whole
 * container, and in every pass: the result of a helper reaches the container only in a later one.
 */
export function extractField(state: TaintState, container: AbstractValue, key: string): AbstractValue {
  state.noteGrowth(!container.fields.has(key));
  const field = liveField(container, key);
  state.noteGrowth(inherit(field, container));
  return field;
}

/** Evaluates the expression, and gives its place when it has one, so that what holds it shares the very object. */
export function placeOrValue(ev: Evaluator, expression: ts.Expression): AbstractValue {
  const value = ev.evaluate(expression);
  return resolvePlace(ev.state, expression) ?? value;
}

/** The `then` methods of a thenable that the script wrote itself. */
export function thenFunctions(state: TaintState, value: AbstractValue): RegisteredFunction[] {
  const then = value.fields.get("then");
  return then ? state.functionsIn(then) : [];
}

function conditionalPlace(
  state: TaintState,
  node: ts.ConditionalExpression,
  create: boolean,
): AbstractValue | undefined {
  const whenTrue = resolvePlace(state, node.whenTrue, create);
  const whenFalse = resolvePlace(state, node.whenFalse, create);
  if (!whenTrue || !whenFalse) return undefined;
  const place = state.placeOf(node);
  for (const arm of [whenTrue, whenFalse]) {
    state.noteGrowth(addAlias(place, arm));
    state.grow(place, arm);
  }
  return place;
}
