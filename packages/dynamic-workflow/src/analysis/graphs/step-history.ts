// Reads the trace's events once, and notes for each step where and when it was issued and what it had to wait for.
import { addTo, getOrCreate } from "../collections.ts";
import {
  type Chain,
  isStructuralRegionKind,
  type OrderTrace,
  type TraceEvent,
  type TraceRegion,
} from "../order/trace.ts";
import type { Certainty, Ordering } from "./ordering.ts";

export interface Fact extends Ordering {
  certainty: Certainty;
  exact?: boolean;
  /** The phases of the target's issues that this fact is about. */
  toPhases?: Set<string>;
  /** It holds only through a `continue`, so only for the next round. */
  viaJump?: boolean;
}

/** Of all issues of a step, or of those in one phase. Positions count all issues of the trace. */
export interface Issues {
  first: number;
  last: number;
  /** One of them happens whatever the branches and loops do. */
  unconditional: boolean;
}

export interface StepRecord extends Issues {
  /** The innermost region of its first issue that is not merely structural. */
  home: string;
  /** The loops and fan-outs that it was issued in. */
  iterations: Set<string>;
  byPhase: Map<string, Issues>;
}

export class StepHistory {
  /** In the order of their first issues. */
  readonly steps = new Map<string, StepRecord>();
  readonly regions: Map<string, TraceRegion>;
  /** By region: the steps issued in it, in that order, and those settled in it. */
  readonly issuedIn = new Map<string, Set<string>>();
  readonly settledIn = new Map<string, Set<string>>();
  /** By actor: the loops and fan-outs that it is created in. */
  readonly families = new Map<string, string[]>();
  readonly seqFacts: Fact[] = [];

  readonly #root: string;
  /** Step to frame to whether it is certainly settled there. */
  readonly #settles = new Map<string, Map<string, boolean>>();
  /** Step to loop to the jump with which the step's arm leaves that round. */
  readonly #deferred = new Map<string, Map<string, "break" | "continue">>();
  #clock = 0;

  constructor({ root, regions, events }: OrderTrace) {
    this.#root = root;
    this.regions = new Map(regions.map((region) => [region.id, region]));
    for (const event of events) {
      if (event.at === "issue") this.#issue(event);
      else if (event.at === "settle") this.#settle(event);
      else if (event.at === "jump") this.#jump(event);
      else if (event.at === "actor") getOrCreate(this.families, event.actor, () => this.#iterationsOf(event.regions));
    }
  }

  sharesIteration(a: string, b: string): boolean {
    const others = this.steps.get(b)?.iterations;
    return [...(this.steps.get(a)?.iterations ?? [])].some((region) => others?.has(region));
  }

  /** The earlier step stands in code that runs on beside the later one, which doesn't wait for it. */
  runsAlongside(earlier: string, later: string): boolean {
    if (this.seqFacts.some(({ from, to }) => from === earlier && to === later)) return false;
    return [...this.issuedIn].some(
      ([region, steps]) => this.regions.get(region)!.strand && steps.has(earlier) && !steps.has(later),
    );
  }

  #issue({ step, phase, regions: chain }: Extract<TraceEvent, { at: "issue" }>): void {
    const position = this.#clock++;
    const regions = chain.map((id) => this.regions.get(id)!);
    const shaping = regions.filter(({ kind }) => !isStructuralRegionKind(kind));
    const fresh = () => ({ first: position, last: position, unconditional: false });
    const record = getOrCreate(this.steps, step, () => ({
      ...fresh(),
      home: shaping.at(-1)!.id,
      iterations: new Set<string>(),
      byPhase: new Map(),
    }));
    for (const issues of [record, getOrCreate(record.byPhase, phase, fresh)]) {
      issues.last = position;
      issues.unconditional ||= shaping.every(({ entered }) => entered);
    }
    for (const region of this.#iterationsOf(chain)) record.iterations.add(region);
    for (const region of chain) addTo(this.issuedIn, region, step);

    const frames = this.#framesOf(chain);
    const toPhases = new Set([phase]);
    for (const [earlier, settles] of this.#settles) {
      const visible = frames.flatMap((frame) => settles.get(frame) ?? []);
      if (earlier === step || visible.length === 0) continue;
      const deferred = this.#deferred.get(earlier);
      const jumps = deferred ? chain.flatMap((region) => deferred.get(region) ?? []) : [];
      if (jumps.includes("break")) continue;
      const certainty = visible.includes(true) ? "always" : "maybe";
      this.seqFacts.push({ from: earlier, to: step, kind: "seq", certainty, toPhases, viaJump: jumps.length > 0 });
    }
  }

  #settle({ steps, maybe, regions: chain }: Extract<TraceEvent, { at: "settle" }>): void {
    const frame = this.#framesOf(chain).at(-1)!;
    for (const step of steps) {
      const settles = getOrCreate(this.#settles, step, () => new Map());
      settles.set(frame, settles.get(frame) || !maybe);
      for (const region of chain) addTo(this.settledIn, region, step);
    }
  }

  /** What an arm has done before it leaves the round does not come before the rest of that round. */
  #jump({ kind, target, regions: chain }: Extract<TraceEvent, { at: "jump" }>): void {
    if ((kind !== "break" && kind !== "continue") || !chain.includes(target)) return;
    const arm = chain.slice(chain.indexOf(target) + 1).find((id) => this.regions.get(id)!.kind === "branch");
    for (const step of (arm && this.issuedIn.get(arm)) || []) {
      getOrCreate(this.#deferred, step, () => new Map()).set(target, kind);
    }
  }

  #framesOf(chain: Chain): string[] {
    return [this.#root, ...chain.filter((id) => this.regions.get(id)!.strand)];
  }

  #iterationsOf(chain: Chain): string[] {
    return chain.filter((id) => isIteration(this.regions.get(id)!));
  }
}

export function isIteration({ kind }: TraceRegion): boolean {
  return kind === "loop" || kind === "fanout";
}
