// The order trace: a log of events over a tree of regions. It follows one abstract path, on which every body is walked
// once; what is repeated or conditional is read from the regions. The graphs are projections of it.
import type { ScriptLoc } from "../../compiler/compiled-workflow.ts";

/** The phase of whatever no marker covers. */
export const UNPHASED_ID = "unphased";

export interface OrderTrace {
  root: string;
  /** In the order of their creation, so a parent comes before its children. */
  regions: TraceRegion[];
  events: TraceEvent[];
  phases: TracePhase[];
  controls: ControlRecord[];
}

/** These only give the walk its shape: they make no step conditional, and are no step's home. */
const STRUCTURAL_REGION_KINDS = ["choice", "call", "try", "attempt", "catch", "finally"] as const;

export type RegionKind = "seq" | "fanout" | "branch" | "loop" | (typeof STRUCTURAL_REGION_KINDS)[number];

export function isStructuralRegionKind(kind: RegionKind): boolean {
  return STRUCTURAL_REGION_KINDS.some((structural) => structural === kind);
}

export interface TraceRegion {
  id: string;
  kind: RegionKind;
  parent?: string;
  /** Its body runs whenever it is reached; otherwise it may run no time at all. */
  entered: boolean;
  loc?: ScriptLoc;
  label?: string;
  /** It runs alongside the code that started it. */
  strand?: true;
  /** How often a counting loop runs. */
  bound?: number;
  /** Of a choice: exactly one arm runs. */
  exhaustive?: true;
  /** Of a choice: an arm runs on into the next. */
  fallthrough?: true;
  /** Of a loop: it stands for the repeated entry of a recursive function. */
  recursive?: true;
  /** Of a branch: the body of a function that the walk never reached. */
  detached?: true;
}

/** Region ids from the root to the innermost. */
export type Chain = readonly string[];

export type JumpKind = "return" | "throw" | "break" | "continue" | "recur";

/** A step is an ask, a world read or an open hole. It is issued when it starts, and settled where it is waited for. */
export type TraceEvent = { regions: Chain } & (
  | { at: "issue"; step: string; phase: string }
  | { at: "settle"; steps: string[]; maybe: boolean; joins?: string[] }
  | { at: "mark"; phase: string }
  | { at: "jump"; kind: JumpKind; target: string; phase: string }
  | { at: "actor"; actor: string; phase: string }
);

export interface TracePhase {
  /** "phase#" and a count, or the site id of a hole: each hole is a phase of its own. */
  id: string;
  loc: ScriptLoc;
  name: string;
  /** The innermost filled hole that holds it. */
  fill?: string;
}

/** An arm or a loop whose condition reads the results of steps. */
export interface ControlRecord {
  region: string;
  controllers: string[];
  maybeControllers: string[];
}
