// The edges of the control-flow graph. While it is built, an edge is open: it has a source and a kind, but no target yet.
import { compact, mergeByKey } from "../collections.ts";
import type { JumpKind } from "../order/trace.ts";

export const FLOW_ENTRY = "entry";
export const FLOW_SINK = "sink";
export const FLOW_ABORT = "abort";

/** When an open edge passes through several constructs, the highest rank names it. */
const RANK = { next: 0, branch: 1, fork: 1, exit: 2, join: 2, jump: 2, loop: 3, throw: 4, "may-throw": 4 } as const;

export interface EdgeType {
  kind: keyof typeof RANK;
  via?: Exclude<JumpKind, "throw">;
}

export interface OpenEdge extends EdgeType {
  from: string;
}

export interface FlowEdge extends OpenEdge {
  to: string;
}

export const JUMP_EDGES: Record<JumpKind, EdgeType> = {
  continue: { kind: "loop", via: "continue" },
  recur: { kind: "loop", via: "recur" },
  break: { kind: "exit", via: "break" },
  return: { kind: "jump", via: "return" },
  throw: { kind: "throw" },
};

/** Gives the type to those edges whose own ranks lower. */
export function raise(edges: OpenEdge[], { kind, via }: EdgeType): OpenEdge[] {
  return edges.map((edge) => (RANK[edge.kind] < RANK[kind] ? compact({ from: edge.from, kind, via }) : edge));
}

/** Gives the type to all edges, whatever they had. */
export function force(edges: OpenEdge[], { kind, via }: EdgeType): OpenEdge[] {
  return edges.map(({ from }) => compact({ from, kind, via }));
}

export function distinctEdges<Edge extends OpenEdge & { to?: string }>(edges: Edge[]): Edge[] {
  return mergeByKey(edges, ({ from, to, kind, via }) => `${from} ${to} ${kind} ${via}`);
}
