// Facts of the form "this comes before that", which the causality, phase and handoff graphs share.
import { addNew, addTo } from "../collections.ts";

/**
 * - carry: holds only from one round of a loop or fan-out to a later one
 * - seq: the target starts only after the source was awaited
 * - fifo: both ask one actor, which answers in the same order
 * - data: the target reads the source's result
 * - control: whether the target runs depends on the source's result
 */
const KIND_RANK = { carry: 0, seq: 1, fifo: 2, data: 3, control: 4 } as const;

export type OrderingKind = keyof typeof KIND_RANK;
export type ForwardKind = Exclude<OrderingKind, "carry">;
export type Certainty = "always" | "maybe";

export interface Ordering {
  from: string;
  to: string;
  kind: OrderingKind;
  /** What a carry carries; "data" when absent. */
  carryOf?: ForwardKind;
}

/** The kinds of path that make an edge redundant. */
const JUSTIFIED_BY: Record<ForwardKind, ForwardKind[]> = {
  control: ["data", "control"],
  data: ["data", "control"],
  fifo: ["data", "control", "fifo"],
  seq: ["data", "control", "fifo", "seq"],
};

export function weakest(...certainties: Certainty[]): Certainty {
  return certainties.includes("maybe") ? "maybe" : "always";
}

export function strongerKind(a: OrderingKind, b: OrderingKind): OrderingKind {
  return KIND_RANK[b] > KIND_RANK[a] ? b : a;
}

export function pairKey({ from, to }: { from: string; to: string }): string {
  return `${from} ${to}`;
}

/** Sorts by the place of the source, then of the target, then by kind and `via` alphabetically. */
export function sortByEnds<Edge extends { from: string; to: string; kind?: string; via?: string }>(
  edges: Edge[],
  positionOf: (id: string) => number,
): Edge[] {
  const compare = (a = "", b = "") => Number(a > b) - Number(a < b);
  return edges.toSorted(
    (a, b) =>
      positionOf(a.from) - positionOf(b.from) ||
      positionOf(a.to) - positionOf(b.to) ||
      compare(a.kind, b.kind) ||
      compare(a.via, b.via),
  );
}

/**
 * Drops the edges that other edges imply. Each test sees the drops before it, so the order of the input matters: of two
 * edges that justify each other, the earlier goes.
 */
export function reduceOrdering<Edge extends Ordering>(edges: Edge[]): Edge[] {
  const incoming = new Map<string, Set<Edge>>();
  for (const edge of edges) addTo(incoming, edge.to, edge);
  const dropIf = (edge: Edge, isRedundant: boolean) => isRedundant && incoming.get(edge.to)!.delete(edge);
  for (const edge of edges) if (edge.kind !== "carry") dropIf(edge, hasLongerPath(edge, incoming));
  for (const edge of edges) if (edge.kind === "carry") dropIf(edge, hasOtherCarry(edge, incoming));
  return edges.filter((edge) => incoming.get(edge.to)!.has(edge));
}

type Incoming = Map<string, ReadonlySet<Ordering>>;

function carriedKind({ kind, carryOf = "data" }: Ordering): ForwardKind {
  return kind === "carry" ? carryOf : kind;
}

// Both searches go backwards, from the target: what leads to earlier steps has been thinned out already.

function hasLongerPath(edge: Ordering, incoming: Incoming): boolean {
  if (edge.from === edge.to) return false;
  const allowed: OrderingKind[] = JUSTIFIED_BY[carriedKind(edge)];
  const reached = new Set([edge.to]);
  const pending = [edge.to];
  for (let node = pending.pop(); node !== undefined; node = pending.pop()) {
    for (const { from, kind } of incoming.get(node) ?? []) {
      if (!allowed.includes(kind)) continue;
      if (from !== edge.from) {
        if (addNew(reached, from)) pending.push(from);
      } else if (node !== edge.to) return true;
    }
  }
  return false;
}

/** A walk with exactly one other carry. Forward edges alone never make a carry redundant. */
function hasOtherCarry(carry: Ordering, incoming: Incoming): boolean {
  const allowed = JUSTIFIED_BY[carriedKind(carry)];
  const afterCarry = new Set([carry.to]);
  const beforeCarry = new Set<string>();
  const edgesInto = (node: string) =>
    [...(incoming.get(node) ?? [])].filter((edge) => edge !== carry && allowed.includes(carriedKind(edge)));
  // The loops also visit what they add.
  for (const node of afterCarry) {
    for (const { from, kind } of edgesInto(node)) (kind === "carry" ? beforeCarry : afterCarry).add(from);
  }
  for (const node of beforeCarry) {
    for (const { from, kind } of edgesInto(node)) if (kind !== "carry") beforeCarry.add(from);
  }
  return beforeCarry.has(carry.from);
}
