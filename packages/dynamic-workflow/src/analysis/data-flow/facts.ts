// What the data flow has found once nothing grows any more: the facts for the graphs, and the oracle for the order
// trace. Placeholders that are left stand for all that any call passed.
import { addNew, compact, mapValues } from "../collections.ts";
import { isActorSite } from "../site-table.ts";
import type { Applications, TaintState } from "./state.ts";
import { type AbstractValue, addOcc, emptyValue, nestedValues, type Occurrence } from "./values.ts";

/** By site id: the results that reach the site. */
export type Inputs = Map<string, Occurrence[]>;

export interface TaintFacts {
  askData: Inputs;
  /** The actors to which the request may be sent. */
  askActor: Inputs;
  worldReadData: Inputs;
  holeData: Inputs;
  /** Here, a port is the index in the list that this join waits for. */
  joinIn: Inputs;
  fanoutIn: Inputs;
  returnData: Occurrence[];
}

export interface TaintOracle {
  applications: Applications;
  /** By position in the text: the results that are waited for there, and those that a condition reads. */
  awaitSettles: Map<number, Occurrence[]>;
  guardReads: Map<number, Occurrence[]>;
}

export function emitFacts(state: TaintState): TaintFacts {
  const data = (value: AbstractValue) => resolveData(state, value);
  return {
    askData: mapValues(state.askInstr, data),
    askActor: mapValues(state.askRecv, (value) => resolveOccs(state, value).filter(({ site }) => isActorSite(site))),
    worldReadData: mapValues(state.worldRead, data),
    holeData: mapValues(state.holePrompt, data),
    joinIn: mapValues(state.joinInByPort, (ports) =>
      [...ports].flatMap(([port, value]) => data(value).map((occurrence) => compact({ ...occurrence, port }))),
    ),
    fanoutIn: mapValues(state.fanoutInVal, data),
    returnData: data(state.returnVal),
  };
}

export function emitOracle(state: TaintState): TaintOracle {
  const data = (value: AbstractValue) => resolveData(state, value);
  return {
    applications: state.applications,
    awaitSettles: mapValues(state.awaitVal, data),
    guardReads: mapValues(state.guardVal, data),
  };
}

function resolveData(state: TaintState, value: AbstractValue): Occurrence[] {
  return resolveOccs(state, value).filter(({ site }) => !isActorSite(site));
}

function resolveOccs(state: TaintState, root: AbstractValue): Occurrence[] {
  const resolved = emptyValue();
  const seen = new Set<AbstractValue>();
  const resolve = (value: AbstractValue): void => {
    if (!addNew(seen, value)) return;
    for (const occurrence of value.occs.values()) addOcc(resolved, occurrence);
    for (const { fnId, param, rest } of value.phs.values()) {
      for (const [position, actual] of state.functions[fnId]!.actuals) {
        if (position === param || (rest && position > param)) resolve(actual);
      }
    }
    nestedValues(value).forEach(resolve);
  };
  resolve(root);
  return [...resolved.occs.values()];
}
