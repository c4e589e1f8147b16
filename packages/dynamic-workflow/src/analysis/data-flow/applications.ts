// Applies the script's own functions. A body is not evaluated for a call: the call puts its arguments into the summary
// as it stands. That needs no special case for recursion, since summaries only grow.
import ts from "typescript-api";
import { unwrap } from "../syntax.ts";
import type { Evaluator } from "./evaluator.ts";
import { resolvePlace } from "./places.ts";
import type { ApplicationKind, RegisteredFunction, TaintState } from "./state.ts";
import {
  type AbstractValue,
  addOcc,
  addPlaceholder,
  clearExact,
  collapseAll,
  collapseInto,
  emptyValue,
  functionValue,
  mergeInto,
  nestedValues,
  type Placeholder,
  VALUE_DEPTH_CAP,
} from "./values.ts";

export interface Actuals {
  explicit: AbstractValue[];
  /** For each explicit argument, where the callee's writes into it go. */
  places: (AbstractValue | undefined)[];
  /** From the first spread on, positions are unknown: any later parameter may get this. */
  tail?: AbstractValue;
}

export function buildActuals(ev: Evaluator, nodes: readonly ts.Expression[]): Actuals {
  const values = nodes.map((node) => ev.evaluate(node));
  const spread = nodes.findIndex(ts.isSpreadElement);
  const explicit = spread < 0 ? values : values.slice(0, spread);
  return {
    explicit,
    places: explicit.map((value, position) => writeBackPlace(ev.state, nodes[position]!, value)),
    tail: spread < 0 ? undefined : clearExact(collapseAll(values.slice(spread))),
  };
}

export function allArguments({ explicit, tail }: Actuals): AbstractValue[] {
  return tail ? [...explicit, tail] : explicit;
}

export function writeBackPlace(
  state: TaintState,
  node: ts.Expression,
  value: AbstractValue,
): AbstractValue | undefined {
  const inner = unwrap(node);
  return ts.isArrayLiteralExpression(inner) || ts.isObjectLiteralExpression(inner) ? value : resolvePlace(state, node);
}

/** Calls all functions that the callee may be. It is exact only when that is one function, plainly named. */
export function applyCallee(
  ev: Evaluator,
  site: ts.Node,
  callee: AbstractValue,
  { explicit, places, tail }: Actuals,
  isDirect: boolean,
): AbstractValue {
  const fns = ev.state.functionsIn(callee);
  const bound = callee.bound ?? [];
  const exact = isDirect && fns.length === 1 && bound.length === 0;
  const alignments = [{ explicit, places }];
  // Functions and bound arguments are merged independently, so either alignment may be the real one.
  if (bound.length > 0) {
    alignments.push({ explicit: [...bound, ...explicit], places: [...bound.map(() => undefined), ...places] });
  }
  const result = emptyValue();
  for (const alignment of alignments) {
    for (const fn of fns) {
      const given = [...alignment.explicit];
      // Even past the last parameter the tail is passed: `arguments` or a rest parameter takes it.
      if (tail) {
        do given.push(tail);
        while (given.length < fn.parameters.length);
      }
      const actuals = exact ? given : given.map(clearExact);
      mergeInto(result, applyFunction(ev, fn, { site, kind: "callee", actuals, places: alignment.places, exact }));
    }
  }
  return result;
}

interface Application {
  site: ts.Node;
  kind: ApplicationKind;
  actuals: AbstractValue[];
  places?: Actuals["places"];
  /** If false, the results in the summary are only possible ones. */
  exact: boolean;
}

export function applyFunction(ev: Evaluator, fn: RegisteredFunction, application: Application): AbstractValue {
  const { state } = ev;
  const { site, kind, actuals, places, exact } = application;
  state.markCalled(ev.regionStack, fn);
  state.recordApplication(site, fn.node, kind);
  for (const [position, actual] of actuals.entries()) {
    state.mergeSink(fn.actuals, position, actual);
    const name = fn.parameters[position]?.name;
    if (!name || !ts.isIdentifier(name)) continue;
    // Binds the functions to the parameter, so that they are found if it is called.
    if (actual.fns.size > 0) state.bindName(name, functionValue(actual.fns));
    const place = places?.[position];
    const slot = place && state.envSlot(name);
    if (place && slot && slot !== place) state.grow(place, heapEffects(slot, fn.id, position, actuals));
  }
  const result = substitute(fn.summary, fn.id, actuals, 0);
  return exact ? result : clearExact(result);
}

/** What the callee has done to the object in one of its parameters, in the caller's terms. */
function heapEffects(slot: AbstractValue, fnId: number, position: number, actuals: AbstractValue[]): AbstractValue {
  const effects = { ...emptyValue(), occs: new Map(slot.occs), fns: new Set(slot.fns) };
  for (const placeholder of slot.phs.values()) {
    if (placeholder.fnId !== fnId) addPlaceholder(effects, placeholder);
    // The placeholder of this parameter is left out, because it stands for the object itself.
    else if (placeholder.param !== position) collapseInto(effects, collapseAll(actualsFor(placeholder, actuals)));
  }
  return { ...effects, fields: slot.fields, bound: slot.bound };
}

function actualsFor({ param, rest }: Placeholder, actuals: AbstractValue[]): AbstractValue[] {
  return actuals.slice(param, rest ? undefined : param + 1);
}

function substitute(summary: AbstractValue, fnId: number, actuals: AbstractValue[], depth: number): AbstractValue {
  const result = functionValue(summary.fns);
  for (const occurrence of summary.occs.values()) addOcc(result, occurrence);
  if (depth >= VALUE_DEPTH_CAP) collapseInto(result, collapseAll(nestedValues(summary)));
  else {
    const inner = (value: AbstractValue) => substitute(value, fnId, actuals, depth + 1);
    if (summary.bound) result.bound = summary.bound.map(inner);
    for (const [key, field] of summary.fields) result.fields.set(key, inner(field));
  }
  for (const placeholder of summary.phs.values()) {
    if (placeholder.fnId !== fnId) addPlaceholder(result, placeholder);
    else for (const actual of actualsFor(placeholder, actuals)) mergeInto(result, actual);
  }
  return result;
}
