// The order trace: a list of events in the order in which a script runs, and a tree of the regions in which they
// happen, such as loops and branches. The trace follows a single path, on which each body is walked once. The regions
// show what is repeated or conditional. The graphs are made from this trace.
import type { ScriptLoc } from "../../compiler/compiled-workflow.ts";

/** The phase of everything for which the script has no phase marker. */
export const UNPHASED_ID = "unphased";

export interface OrderTrace {
  root: string;
  /** In the order in which they were created, so that parents come before their children. */
  regions: TraceRegion[];
  events: TraceEvent[];
  phases: TracePhase[];
  controls: ControlRecord[];
}

/**
 * Regions that only show the structure of the script. They don't make a step conditional, and no step belongs to them.
 */
const STRUCTURAL_REGION_KINDS = ["choice", "call", "try", "attempt", "catch", "finally"] as const;

export type RegionKind = "seq" | "fanout" | "branch" | "loop" | (typeof STRUCTURAL_REGION_KINDS)[number];

export function isStructuralRegionKind(kind: RegionKind): boolean {
  return STRUCTURAL_REGION_KINDS.some((structural) => structural === kind);
}

export interface TraceRegion {
  id: string;
  kind: RegionKind;
  parent?: string;
  /** True if the body always runs when the script reaches the region. Otherwise, it may be skipped. */
  entered: boolean;
  loc?: ScriptLoc;
  label?: string;
  /** True if the region runs alongside the code that started it. */
  strand?: true;
  /** How often a counting loop runs. */
  bound?: number;
  /** For a choice: true if exactly one of its branches runs. */
  exhaustive?: true;
  /** For a choice: true if a branch can continue into the next one, as in a `switch`. */
  fallthrough?: true;
  /** For a loop: true if it stands for a function that calls itself. */
  recursive?: true;
  /** For a branch: true if it is the body of a function for which no call was found. */
  detached?: true;
}

/** The ids of the regions around a place, from the outermost to the innermost. */
export type Chain = readonly string[];

export type JumpKind = "return" | "throw" | "break" | "continue" | "recur";

/**
 * A step is an ask, a world read or an open hole. Its "issue" is where it starts, and its "settle" where the script
 * waits for it.
 */
export type TraceEvent = { regions: Chain } & (
  | { at: "issue"; step: string; phase: string }
  | { at: "settle"; steps: string[]; maybe: boolean; joins?: string[] }
  | { at: "mark"; phase: string }
  | { at: "jump"; kind: JumpKind; target: string; phase: string }
  | { at: "actor"; actor: string; phase: string }
);

export interface TracePhase {
  /** "phase#" and a number, or the site id of a hole, because each hole is a phase of its own. */
  id: string;
  loc: ScriptLoc;
  name: string;
  /** The innermost filled hole that contains the phase. */
  fill?: string;
}

/** A branch or a loop whose condition depends on the results of steps. */
export interface ControlRecord {
  region: string;
  controllers: string[];
  maybeControllers: string[];
}
