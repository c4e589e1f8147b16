// Code that the analysis can't see, such as the library's: it may return anything that it was given, and call any
// function that it was given with anything else.
import type ts from "typescript-api";
import { applyFunction } from "./applications.ts";
import type { Evaluator } from "./evaluator.ts";
import type { TaintState } from "./state.ts";
import { type AbstractValue, clearExact, collapseAll, emptyValue, mergeInto } from "./values.ts";

export function handleUnknownCall(
  ev: Evaluator,
  site: ts.Node,
  callee: AbstractValue,
  receiver: AbstractValue | undefined,
  given: AbstractValue[],
): AbstractValue {
  const result = collapseAll(receiver ? [receiver, ...given] : given);
  const potential = potentialOf(result);
  for (const argument of given) {
    mergeInto(result, applyPessimistically(ev, site, argument, potential));
    recordCallbackCall(ev.state, argument, potential);
  }
  recordCallbackCall(ev.state, callee, collapseAll(given));
  return result;
}

/** So `new Promise(executor)` gives what the executor passes to `resolve` and `reject`. */
export function handleNewUnknown(ev: Evaluator, site: ts.Node, given: AbstractValue[]): AbstractValue {
  const result = collapseAll(given);
  const potential = potentialOf(result);
  for (const argument of given) {
    mergeInto(result, applyPessimistically(ev, site, argument, potential));
    for (const fn of ev.state.functionsIn(argument)) mergeInto(result, fn.callbackActuals);
  }
  return result;
}

/** Calls the argument's functions with the potential in every parameter. */
export function applyPessimistically(
  ev: Evaluator,
  site: ts.Node,
  argument: AbstractValue,
  potential: AbstractValue,
): AbstractValue {
  const result = emptyValue();
  for (const fn of ev.state.functionsIn(argument)) {
    const actuals = fn.parameters.map(() => potential);
    mergeInto(result, applyFunction(ev, fn, { site, kind: "argument", actuals, exact: false }));
  }
  return result;
}

function potentialOf(pool: AbstractValue): AbstractValue {
  return { ...clearExact(pool), fns: new Set() };
}

/** A value with placeholders may be a callback that an enclosing function has received. */
function recordCallbackCall(state: TaintState, callback: AbstractValue, passed: AbstractValue): void {
  for (const { fnId } of callback.phs.values()) state.grow(state.functions[fnId]!.callbackActuals, passed);
}
