// The state of a walk through a script: the trace so far, and the region and phase in which the walk is.
import type ts from "typescript-api";
import { COMPILE_TIMEOUT_MESSAGE, type ScriptLoc } from "../../compiler/compiled-workflow.ts";
import type { WorkflowProgram } from "../../compiler/program.ts";
import { compact, createIdCounter, getOrCreate } from "../collections.ts";
import type { TaintOracle } from "../data-flow/facts.ts";
import { SiteIndex, type SiteTable } from "../site-table.ts";
import { Claims, type Started } from "./claims.ts";
import { ScriptCalls } from "./script-calls.ts";
import { Settling } from "./settling.ts";
import {
  type Chain,
  type JumpKind,
  type OrderTrace,
  type RegionKind,
  type TracePhase,
  type TraceRegion,
  UNPHASED_ID,
} from "./trace.ts";

/**
 * If functions call others twice, the trace doubles with each level. Without this limit, compiling such a script would
 * take far too long, and gigabytes of memory.
 */
const MAX_TRACE_SIZE = 500_000;

/**
 * Regions that may be skipped. All others run whenever they are reached. Loops that certainly run are marked
 * separately.
 */
const MAY_NOT_RUN = new Set<RegionKind>(["fanout", "branch", "catch", "loop"]);

export type RegionFlags = Partial<Omit<TraceRegion, "id" | "kind" | "parent" | "loc">>;

export class Tracer {
  readonly workflow: WorkflowProgram;
  readonly sites: SiteIndex;
  readonly calls: ScriptCalls;
  readonly claims: Claims;
  readonly settling = new Settling();
  readonly trace: OrderTrace;
  /** The call of each step by the step's id, in the order of the script. */
  readonly steps: Map<string, ts.Node>;
  /** Walks any node. The functions for single kinds of nodes use this for the parts of their node. */
  readonly walk: (node: ts.Node | undefined) => void;

  chain: Chain;
  phase = UNPHASED_ID;
  /** The innermost filled hole in which the walk is. */
  fill: string | undefined;
  returnTarget: string;
  throwTarget: string;
  readonly walkedFunctions = new Set<ts.Node>();
  /** The functions that are being walked because of a call. A recursive one has the region of its recursion. */
  readonly inlining = new Map<ts.Node, string | undefined>();
  /** The regions of the loops and switches that are being walked. */
  readonly regionByStatement = new Map<ts.Node, string>();

  readonly #nextId = createIdCounter<RegionKind | "phase">();
  readonly #issueLog: string[] = [];
  readonly #phases = new Map<string, TracePhase>();

  constructor(
    workflow: WorkflowProgram,
    table: SiteTable,
    oracle: TaintOracle,
    walkNode: (tracer: Tracer, node: ts.Node) => void,
  ) {
    this.workflow = workflow;
    this.sites = new SiteIndex(table);
    this.calls = new ScriptCalls(workflow, oracle.applications);
    const steps = [...table.asks, ...table.worldReads, ...table.holes.filter((hole) => !hole.body)];
    this.steps = new Map(steps.sort((a, b) => a.order - b.order).map(({ id, call }) => [id, call]));
    const named = [...this.sites.arrayMethods.keys()].flatMap((call) => this.calls.applied(call, "argument"));
    const perElement = new Set([...this.sites.inlineCallbacks, ...named]);
    this.claims = new Claims({ workflow, oracle, steps: this.steps, issued: this.settling.issued, perElement });
    this.walk = (node) => {
      if (node) walkNode(this, node);
    };

    const root = this.#nextId("seq");
    this.trace = { root, regions: [{ id: root, kind: "seq", entered: true }], events: [], phases: [], controls: [] };
    this.chain = [root];
    this.returnTarget = root;
    this.throwTarget = root;
  }

  /**
   * Adds a region inside of the present one, and walks its content. With the flag `strand`, it runs alongside the code
   * around it.
   */
  inRegion(kind: RegionKind, at: ts.Node, flags: RegionFlags, inside: (region: string) => void): void {
    const { regions, events } = this.trace;
    if (regions.length + events.length > MAX_TRACE_SIZE) throw new Error(COMPILE_TIMEOUT_MESSAGE);
    const id = this.#nextId(kind);
    const entered = !MAY_NOT_RUN.has(kind);
    regions.push(compact({ id, kind, parent: this.chain.at(-1), entered, loc: this.workflow.locOf(at), ...flags }));
    this.with({ chain: [...this.chain, id] }, () => {
      if (flags.strand) this.settling.inStrand(id, () => inside(id));
      else inside(id);
    });
  }

  /** Changes these parts of the state while `inside` runs. */
  with(
    changes: Partial<Pick<Tracer, "chain" | "phase" | "fill" | "returnTarget" | "throwTarget">>,
    inside: () => void,
  ) {
    const { chain, phase, fill, returnTarget, throwTarget } = this;
    Object.assign(this, changes);
    inside();
    Object.assign(this, { chain, phase, fill, returnTarget, throwTarget });
  }

  walkFunctionBody(fn: ts.FunctionLikeDeclaration, region: string): void {
    this.walkedFunctions.add(fn);
    this.with({ returnTarget: region }, () => this.walk(fn.body));
  }

  /** Walks the node, and returns the steps and strands that were started there. */
  track(node: ts.Node): Started {
    const issues = this.#issueLog.length;
    const strands = this.settling.strandRegions.length;
    this.walk(node);
    return { steps: this.#issueLog.slice(issues), strands: this.settling.strandRegions.slice(strands) };
  }

  /**
   * Records that the script waits at `at` for what was started, and for the steps on which the awaited value depends.
   */
  wait(at: ts.Node, started: Started, operand?: ts.Expression): void {
    const { certain, maybe } = this.claims.settlesAt(at);
    const strands = operand ? [...started.strands, ...this.claims.strandsAwaitedBy(operand)] : [];
    const claim = { certain: [...started.steps, ...certain], maybe };
    this.trace.events.push(...this.settling.barrier(claim, strands, this.chain));
  }

  issue(step: string): void {
    this.settling.issue(step);
    this.#issueLog.push(step);
    this.trace.events.push({ at: "issue", step, phase: this.phase, regions: this.chain });
  }

  jump(kind: JumpKind, target: string | undefined): void {
    if (target) this.trace.events.push({ at: "jump", kind, target, phase: this.phase, regions: this.chain });
  }

  /**
   * Records that a phase begins, and returns its id. Markers with the same name belong to the same phase. The phase of
   * a hole has the hole's id.
   */
  mark(name: string, loc: ScriptLoc, holeId?: string): string {
    const { id } = getOrCreate(this.#phases, holeId ? `hole ${holeId}` : `marker ${name}`, () => {
      const phase = compact({ id: holeId ?? this.#nextId("phase"), loc, name, fill: this.fill });
      this.trace.phases.push(phase);
      return phase;
    });
    this.trace.events.push({ at: "mark", phase: id, regions: this.chain });
    return id;
  }

  recordControl(guard: ts.Expression, region: string): void {
    const control = this.claims.controllersOf(guard);
    if (control.controllers.length + control.maybeControllers.length > 0)
      this.trace.controls.push({ region, ...control });
  }

  /** Walks the body of a loop or switch, so that `break` and `continue` can refer to its region. */
  asJumpTarget(statement: ts.Node, region: string, inside: () => void): void {
    this.regionByStatement.set(statement, region);
    inside();
    this.regionByStatement.delete(statement);
  }
}
