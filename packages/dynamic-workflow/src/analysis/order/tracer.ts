// The state of one walk: it keeps the growing trace, and knows where in the script's regions and phases the walk is.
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
 * Helpers that call helpers twice double the trace with every level. Such a compile would not end in its time, and
 * would take gigabytes on the way.
 */
const MAX_TRACE_SIZE = 500_000;

/** Regions of the other kinds run whenever they are reached, and a loop says it itself. */
const MAY_NOT_RUN = new Set<RegionKind>(["fanout", "branch", "catch", "loop"]);

export type RegionFlags = Partial<Omit<TraceRegion, "id" | "kind" | "parent" | "loc">>;

export class Tracer {
  readonly workflow: WorkflowProgram;
  readonly sites: SiteIndex;
  readonly calls: ScriptCalls;
  readonly claims: Claims;
  readonly settling = new Settling();
  readonly trace: OrderTrace;
  /** The call of each step by its id, in site order. */
  readonly steps: Map<string, ts.Node>;
  /** Walks any node. The handlers reach each other through it. */
  readonly walk: (node: ts.Node | undefined) => void;

  chain: Chain;
  phase = UNPHASED_ID;
  /** The innermost filled hole. */
  fill: string | undefined;
  returnTarget: string;
  throwTarget: string;
  readonly walkedFunctions = new Set<ts.Node>();
  /** The functions that are being inlined, each with its recursion loop if it has one. */
  readonly inlining = new Map<ts.Node, string | undefined>();
  /** The loops and switches that are being walked. */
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

  /** Opens a region under the innermost one and walks inside it, on a strand of its own when the flags say so. */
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

  /** Walks with these parts of the state changed. */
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

  /** Walks the node, and tells what it has started. */
  track(node: ts.Node): Started {
    const issues = this.#issueLog.length;
    const strands = this.settling.strandRegions.length;
    this.walk(node);
    return { steps: this.#issueLog.slice(issues), strands: this.settling.strandRegions.slice(strands) };
  }

  /** Waits at `at` for what was started, and for whatever the value there carries. */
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

  /** Records that a phase begins, and gives its id. Markers with one name are one phase; a hole brings its own id. */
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

  /** Walks the body of a loop or switch, which `break` and `continue` can then name. */
  asJumpTarget(statement: ts.Node, region: string, inside: () => void): void {
    this.regionByStatement.set(statement, region);
    inside();
    this.regionByStatement.delete(statement);
  }
}
