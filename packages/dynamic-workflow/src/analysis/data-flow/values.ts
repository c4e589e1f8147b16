// An abstract value says which sites' results a real value may be computed from. Values only ever grow, and they form
// cycles, so every walk over them has the depth cap or a set of what it has seen.
//
// Some values are places: the state keeps them and hands them out as themselves, so a write through one holder is seen
// by all. All others are copies. The operations here tell whether their target grew; only for a place is that a change.
import type ts from "typescript-api";
import { addNew, getOrCreate } from "../collections.ts";

/** How deep fields, and how many bound arguments, are kept apart. */
export const VALUE_DEPTH_CAP = 8;

export type ScriptFunction = ts.FunctionLikeDeclaration;

export interface Occurrence {
  readonly site: string;
  /** True if the value certainly contains this result, and not only possibly. */
  readonly exact: boolean;
  /** For a join, the index in its list. Absent for the whole result. */
  readonly port?: number;
}

/** Whatever is passed to a parameter, so that one summary serves all calls of a function. */
export interface Placeholder {
  readonly fnId: number;
  readonly param: number;
  /** True if it also stands for all later parameters. */
  readonly rest?: boolean;
}

export interface AbstractValue {
  /** For each site either the whole result or some of its ports. They hold for every field as well. */
  occs: Map<string, Occurrence>;
  phs: Map<string, Placeholder>;
  fns: Set<ScriptFunction>;
  /** Properties by name, elements by decimal index. */
  fields: Map<string, AbstractValue>;
  /** What `bind` has put in front of the arguments. */
  bound?: AbstractValue[];
  /** Places that this value may be. Writes into it are replayed into them. */
  mayAlias?: Set<AbstractValue>;
}

export function emptyValue(): AbstractValue {
  return { occs: new Map(), phs: new Map(), fns: new Set(), fields: new Map() };
}

export function singleOcc(site: string, port?: number): AbstractValue {
  const value = emptyValue();
  addOcc(value, port === undefined ? { site, exact: true } : { site, exact: true, port });
  return value;
}

export function functionValue(fns: Iterable<ScriptFunction>): AbstractValue {
  return { ...emptyValue(), fns: new Set(fns) };
}

export function placeholderValue(placeholder: Placeholder): AbstractValue {
  const value = emptyValue();
  addPlaceholder(value, placeholder);
  return value;
}

const occKey = (site: string, port?: number) => `${site}|${port ?? ""}`;

export function addOcc(value: AbstractValue, added: Occurrence): boolean {
  const wholeKey = occKey(added.site);
  const key = value.occs.has(wholeKey) ? wholeKey : occKey(added.site, added.port);
  const held = value.occs.get(key);
  if (held) {
    if (held.exact || !added.exact) return false;
    value.occs.set(key, { ...held, exact: true });
    return true;
  }
  // The whole result replaces its single elements.
  const ports = added.port === undefined ? portsOf(value, added.site) : [];
  for (const { site, port } of ports) value.occs.delete(occKey(site, port));
  value.occs.set(key, ports.some(({ exact }) => exact) ? { ...added, exact: true } : added);
  return true;
}

function portsOf(value: AbstractValue, site: string): Occurrence[] {
  // Only a join has ports, and looking for them means reading all occurrences.
  if (!site.includes("join#")) return [];
  return [...value.occs.values()].filter((held) => held.site === site && held.port !== undefined);
}

export function addPlaceholder(value: AbstractValue, added: Placeholder): boolean {
  const key = `${added.fnId}:${added.param}`;
  const held = value.phs.get(key);
  if (held && (held.rest || !added.rest)) return false;
  value.phs.set(key, added);
  return true;
}

/** What the source itself holds, without its fields. */
function mergeTop(target: AbstractValue, source: AbstractValue): boolean {
  let grew = false;
  for (const occurrence of source.occs.values()) grew = addOcc(target, occurrence) || grew;
  for (const placeholder of source.phs.values()) grew = addPlaceholder(target, placeholder) || grew;
  for (const fn of source.fns) grew = addNew(target.fns, fn) || grew;
  return grew;
}

/**
 * `inside` are the values through which the source was reached. One that holds itself again is collapsed there: the ways
 * through values that point at each other would multiply with every level.
 */
export function mergeInto(
  target: AbstractValue,
  source: AbstractValue,
  depth = 0,
  inside: readonly AbstractValue[] = [],
): boolean {
  if (target === source) return false;
  const path = [...inside, source];
  let grew = mergeTop(target, source);
  if (source.bound) grew = mergeBound(target, source.bound, depth, path) || grew;
  for (const alias of source.mayAlias ?? []) grew = addAlias(target, alias) || grew;
  for (const [key, field] of source.fields) {
    let fieldGrew: boolean;
    if (depth >= VALUE_DEPTH_CAP) fieldGrew = collapseInto(target, field);
    else if (path.includes(field)) fieldGrew = collapseInto(liveField(target, key), field);
    else fieldGrew = mergeInto(liveField(target, key), field, depth + 1, path);
    grew ||= fieldGrew;
  }
  return grew;
}

function mergeBound(
  target: AbstractValue,
  bound: AbstractValue[],
  depth: number,
  path: readonly AbstractValue[],
): boolean {
  let grew = false;
  for (const [position, argument] of bound.entries()) {
    if (depth >= VALUE_DEPTH_CAP || position >= VALUE_DEPTH_CAP) {
      grew = collapseInto(target, argument) || grew;
      continue;
    }
    target.bound ??= [];
    grew ||= !target.bound[position];
    target.bound[position] ??= emptyValue();
    grew = mergeInto(target.bound[position], argument, depth + 1, path) || grew;
  }
  return grew;
}

export function addAlias(value: AbstractValue, place: AbstractValue): boolean {
  value.mayAlias ??= new Set();
  return addNew(value.mayAlias, place);
}

/** Flattens a value and all that is nested in it into the top level of `out`. */
export function collapseInto(out: AbstractValue, value: AbstractValue, visited = new Set<AbstractValue>()): boolean {
  if (!addNew(visited, value)) return false;
  let grew = mergeTop(out, value);
  for (const inner of nestedValues(value)) grew = collapseInto(out, inner, visited) || grew;
  return grew;
}

export function nestedValues(value: AbstractValue): AbstractValue[] {
  return [...value.fields.values(), ...(value.bound ?? [])];
}

/** A new value that stands for anything from anywhere inside these. */
export function collapse(...values: AbstractValue[]): AbstractValue {
  return collapseAll(values);
}

export function collapseAll(values: Iterable<AbstractValue>): AbstractValue {
  const out = emptyValue();
  for (const value of values) collapseInto(out, value);
  return out;
}

export function unionValues(...values: AbstractValue[]): AbstractValue {
  const union = emptyValue();
  for (const value of values) mergeInto(union, value);
  return union;
}

export function cloneValue(value: AbstractValue): AbstractValue {
  return unionValues(value);
}

/** A copy that only may carry what the value carries. */
export function clearExact(value: AbstractValue): AbstractValue {
  const copy = cloneValue(value);
  // A copy is a tree, whatever the value was.
  const clear = (part: AbstractValue): void => {
    for (const [key, occurrence] of part.occs) part.occs.set(key, { ...occurrence, exact: false });
    nestedValues(part).forEach(clear);
  };
  clear(copy);
  return copy;
}

export function liveField(container: AbstractValue, key: string): AbstractValue {
  return getOrCreate(container.fields, key, emptyValue);
}

/** A copy of what reading the property gives. An unknown property may be anything that the container holds. */
export function readField(container: AbstractValue, key: string): AbstractValue {
  const field = container.fields.get(key);
  if (!field) return collapse(container);
  const copy = cloneValue(field);
  inherit(copy, container);
  return copy;
}

/** Gives a field what holds for its whole container. One element of a join's result doesn't become the whole join. */
export function inherit(field: AbstractValue, container: AbstractValue): boolean {
  let grew = false;
  for (const occurrence of container.occs.values()) {
    if (occurrence.port === undefined && portsOf(field, occurrence.site).length > 0) continue;
    grew = addOcc(field, occurrence) || grew;
  }
  for (const placeholder of container.phs.values()) grew = addPlaceholder(field, placeholder) || grew;
  return grew;
}

/**
 * Makes the source's fields the target's too, as a shallow copy does, and tells whether one of the source's grew by
 * what the target held there. Taking a field over is no growth: otherwise, two sources could go on for ever.
 */
export function adoptFields(target: AbstractValue, source: AbstractValue): boolean {
  let grew = false;
  for (const [key, field] of source.fields) {
    const held = target.fields.get(key);
    if (held) grew = mergeInto(field, held) || grew;
    target.fields.set(key, field);
  }
  return grew;
}

/** Repeats a write in the places that its container may be: into that field, or without a key into the place itself. */
export function replayIntoAliases(container: AbstractValue, written: AbstractValue, key?: string): boolean {
  if (!container.mayAlias) return false;
  const write = clearExact(written);
  const visited = new Set<AbstractValue>();
  const replay = (from: AbstractValue, depth: number): boolean => {
    let grew = false;
    for (const target of from.mayAlias ?? []) {
      if (!addNew(visited, target)) continue;
      const intoField = key !== undefined && depth < VALUE_DEPTH_CAP;
      grew = (intoField ? mergeInto(liveField(target, key), write) : collapseInto(target, write)) || grew;
      if (intoField || key === undefined) grew = replay(target, depth + 1) || grew;
    }
    return grew;
  };
  return replay(container, 0);
}
