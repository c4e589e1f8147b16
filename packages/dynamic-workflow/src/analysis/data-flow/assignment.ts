// Assignments. Where the target can't be named, the value is smeared over its container or its root variable: a
// dependency is blurred, not lost.
import ts from "typescript-api";
import { isPlainAssignment, unwrap } from "../syntax.ts";
import type { Evaluator } from "./evaluator.ts";
import { type Source, takePart } from "./patterns.ts";
import { accessedKey, isAccess, resolvePlace } from "./places.ts";
import type { TaintState } from "./state.ts";
import { type AbstractValue, collapse, liveField, replayIntoAliases, unionValues } from "./values.ts";

export function handleAssignment(ev: Evaluator, { left, right }: ts.BinaryExpression): AbstractValue {
  const value = ev.evaluate(right);
  writeTarget(ev, left, { value, place: resolvePlace(ev.state, right) });
  return value;
}

export function handleCompoundAssignment(ev: Evaluator, { left, right }: ts.BinaryExpression): AbstractValue {
  const value = ev.evaluate(right);
  const before = ev.evaluate(left);
  writeTarget(ev, left, { value });
  return unionValues(before, value);
}

export function writeTarget(ev: Evaluator, expression: ts.Expression, source: Source): void {
  const target = unwrap(expression);
  if (ts.isIdentifier(target)) ev.state.bindName(target, source.place ?? source.value);
  else if (isAccess(target)) writeMember(ev, target, source);
  else if (ts.isArrayLiteralExpression(target)) {
    for (const [index, element] of target.elements.entries()) {
      if (ts.isSpreadElement(element)) writePart(ev, element.expression, source, undefined);
      else if (!ts.isOmittedExpression(element)) writePart(ev, element, source, String(index));
    }
  } else if (ts.isObjectLiteralExpression(target)) {
    for (const member of target.properties) {
      if (ts.isSpreadAssignment(member)) writePart(ev, member.expression, source, undefined);
      else if (ts.isPropertyAssignment(member)) writePart(ev, member.initializer, source, writtenKey(member.name));
      else if (ts.isShorthandPropertyAssignment(member)) {
        writeTarget(ev, member.name, takePart(ev, source, member.name.text, member.objectAssignmentInitializer));
      }
    }
  }
}

/** A property's name as it is written: a quoted name keeps its quotes. Nothing for a computed name. */
export function writtenKey(name: ts.PropertyName): string | undefined {
  return ts.isComputedPropertyName(name) ? undefined : name.getText();
}

/** Stores into what an expression denotes without naming a field, and gives the place that took it. */
export function storeInto(state: TaintState, receiver: ts.Expression, value: AbstractValue): AbstractValue | undefined {
  const place = resolvePlace(state, receiver, true);
  const taker = place ?? rootSlot(state, receiver);
  if (taker) state.grow(taker, collapse(value));
  return place;
}

function writePart(ev: Evaluator, element: ts.Expression, source: Source, key: string | undefined): void {
  const target = unwrap(element);
  if (isPlainAssignment(target)) writeTarget(ev, target.left, takePart(ev, source, key, target.right));
  else writeTarget(ev, target, takePart(ev, source, key));
}

function writeMember(ev: Evaluator, target: ts.AccessExpression, source: Source): void {
  const { state } = ev;
  const key = accessedKey(target);
  const container = resolvePlace(state, target.expression, true);
  // The content of the container then also depends on the value that was used as the key.
  if (key === undefined && ts.isElementAccessExpression(target)) {
    storeInto(state, target.expression, ev.evaluate(target.argumentExpression));
  }
  if (container && key !== undefined) writeField(state, container, key, source);
  else storeInto(state, target.expression, source.value);

  // A setter may get each value that is written to a property of its name.
  const setters = ts.isPropertyAccessExpression(target) ? state.settersByProp.get(target.name.text) : undefined;
  for (const setter of setters ?? []) state.mergeSink(setter.actuals, 0, collapse(source.value));
}

function writeField(state: TaintState, container: AbstractValue, key: string, { value, place }: Source): void {
  if (place && !container.fields.has(key)) {
    container.fields.set(key, place);
    state.noteGrowth(true);
    return;
  }
  const field = liveField(container, key);
  state.grow(field, place ?? value);
  // From now on, both refer to the same object.
  if (place) state.grow(place, field);
  state.noteGrowth(replayIntoAliases(container, place ?? value, key));
}

function rootSlot(state: TaintState, expression: ts.Expression): AbstractValue | undefined {
  let root = unwrap(expression);
  while (isAccess(root)) root = unwrap(root.expression);
  return ts.isIdentifier(root) ? state.envSlot(root) : undefined;
}
