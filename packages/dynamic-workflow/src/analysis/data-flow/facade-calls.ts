// The calls that are sites: what reaches them is recorded, and their value is their own result.
import ts from "typescript-api";
import { getOrCreate } from "../collections.ts";
import type { AskSite, HoleSite, JoinSite, WorldReadSite } from "../site-table.ts";
import { applyFunction } from "./applications.ts";
import type { Evaluator } from "./evaluator.ts";
import { resolvePlace } from "./places.ts";
import { type AbstractValue, addAlias, collapse, liveField, singleOcc } from "./values.ts";

/** Nothing when the call is no site of the data flow. */
export function evalSiteCall(ev: Evaluator, call: ts.CallExpression): AbstractValue | undefined {
  const { sites } = ev.state;
  const actor = sites.actors.get(call);
  // Creating an actor is no step: its arguments aren't evaluated, and it doesn't make an iteration a fan-out.
  if (actor) return singleOcc(actor.id);

  const handle = <Site>(site: Site | undefined, handler: (ev: Evaluator, site: Site) => AbstractValue) => {
    if (!site) return undefined;
    ev.state.markFacade(ev.regionStack);
    return handler(ev, site);
  };
  return (
    handle(sites.asks.get(call), handleAsk) ??
    handle(sites.holes.get(call), handleHole) ??
    handle(sites.worldReads.get(call), handleWorldRead) ??
    handle(sites.joins.get(call), handleJoin)
  );
}

function handleAsk(ev: Evaluator, { id, call, receiver, instructions }: AskSite): AbstractValue {
  const { state } = ev;
  state.mergeSink(state.askRecv, id, ev.collapsed(receiver));
  if (instructions) state.mergeSink(state.askInstr, id, ev.collapsed(instructions));
  for (const argument of call.arguments.slice(1)) ev.evaluate(argument);
  return singleOcc(id);
}

function handleWorldRead(ev: Evaluator, { id, args }: WorldReadSite): AbstractValue {
  for (const argument of args) ev.state.mergeSink(ev.state.worldRead, id, ev.collapsed(argument));
  return singleOcc(id);
}

/** The value of a filled hole is that of its body. */
function handleHole(ev: Evaluator, { id, call, prompt, body }: HoleSite): AbstractValue {
  const asked = prompt && ev.collapsed(prompt);
  const fill = body && ev.state.functionOf(body);
  if (fill) return applyFunction(ev, fill, { site: call, kind: "argument", actuals: [], exact: true });
  if (asked) ev.state.mergeSink(ev.state.holePrompt, id, asked);
  return singleOcc(id);
}

/** The elements of an array literal stay apart, as ports, so that each name of a destructuring gets only its own. */
function handleJoin(ev: Evaluator, { id, call, arg }: JoinSite): AbstractValue {
  const { state } = ev;
  const result = state.placeOf(call);
  const recordInput = (port: number | undefined, value: AbstractValue) => {
    const inputs = getOrCreate(state.joinInByPort, id, () => new Map());
    state.mergeSink(inputs, port, collapse(value));
  };
  if (arg && ts.isArrayLiteralExpression(arg) && !arg.elements.some(ts.isSpreadElement)) {
    for (const [port, element] of arg.elements.entries()) {
      const value = ev.evaluate(element);
      recordInput(port, value);
      const field = liveField(result, String(port));
      state.grow(field, value);
      state.grow(field, singleOcc(id, port));
      const place = resolvePlace(state, element);
      if (place) state.noteGrowth(addAlias(field, place));
    }
  } else if (arg) {
    const value = ev.collapsed(arg);
    recordInput(undefined, value);
    state.grow(result, value);
  }
  state.grow(result, singleOcc(id));
  return result;
}
