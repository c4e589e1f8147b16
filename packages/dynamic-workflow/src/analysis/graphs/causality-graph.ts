// The shape of the causality graph: a workflow's steps, the lane and phase of each, and what waits for what.
import type { ScriptLoc } from "../../compiler/compiled-workflow.ts";
import type { RegionKind, TracePhase } from "../order/trace.ts";
import type { LabelPattern } from "../sites-labels.ts";
import type { Certainty, OrderingKind } from "./ordering.ts";

// An ask's lane is its actor's site id. These are the lanes of open holes, of world reads, and of an untraced receiver.
export const MAIN_LANE = "main";
export const WORKSPACE_LANE = "workspace";
export const UNKNOWN_LANE = "unknown";

/** Between a step's id and the lane or phase of its copy: "ask#1~actor#2~phase#1". */
export const COPY_SEPARATOR = "~";

export interface CausalityGraph {
  /** In site order. */
  steps: CausalStep[];
  edges: CausalEdge[];
  lanes: Lane[];
  regions: CausalRegion[];
  /** The steps whose results the script returns. */
  sink?: { fedBy: string[] };
  /** These two only when the script has phases. */
  phases?: (Partial<TracePhase> & { id: string })[];
  phaseEdges?: CausalEdge[];
}

export interface CausalStep {
  id: string;
  kind: "ask" | "world-read" | "hole";
  label: string;
  labelPattern?: LabelPattern;
  loc: ScriptLoc;
  lane: string;
  /** When it may run on several. */
  lanes?: string[];
  certainty: Certainty;
  region: string;
  /** In a loop or fan-out: whether its repetitions wait for each other, or may pile up. */
  repeat?: "serial" | "stack";
  /** The filled hole whose body holds it. */
  fill?: string;
  /** Of a copy: the site id. */
  source?: string;
  phase?: string;
}

export interface CausalEdge {
  from: string;
  to: string;
  kind: OrderingKind;
  certainty: Certainty;
  exact?: boolean;
}

export interface Lane {
  id: string;
  loc?: ScriptLoc;
  name?: string;
  namePattern?: LabelPattern;
  /** The loops and fan-outs that make one such actor in each round, outermost first. */
  families?: string[];
}

export interface CausalRegion {
  id: string;
  kind: RegionKind;
  parent?: string;
  loc?: ScriptLoc;
  bound?: number;
  label?: string;
}

export function siteOf(step: CausalStep): string {
  return step.source ?? step.id;
}
