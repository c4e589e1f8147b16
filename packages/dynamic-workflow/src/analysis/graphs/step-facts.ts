// Gathers all that orders two steps, and keeps what the rest doesn't imply.
import { mergeByKey } from "../collections.ts";
import type { OrderTrace } from "../order/trace.ts";
import type { CausalStep } from "./causality-graph.ts";
import { type Certainty, pairKey, reduceOrdering, strongerKind, weakest } from "./ordering.ts";
import { SINK_ID, type SiteGraph } from "./site-graph.ts";
import { type Fact, isIteration, type StepHistory } from "./step-history.ts";

export class StepFacts {
  /** Between steps, or from a step to the sink. */
  readonly facts: Fact[];
  readonly repeats = new Map<string, CausalStep["repeat"]>();
  /** The steps that run only if a condition on some step's result holds. */
  readonly controlled = new Set<string>();

  readonly #history: StepHistory;
  readonly #actors: Map<string, string[]>;

  constructor(trace: OrderTrace, history: StepHistory, site: SiteGraph) {
    this.#history = history;
    this.#actors = new Map(site.nodes.map(({ id, actors = [] }) => [id, actors]));
    const gathered = [
      ...history.seqFacts,
      // It comes before all that asks for a step's certainty.
      ...this.#controlFacts(trace),
      ...this.#dataFacts(site),
      ...this.#fifoFacts(),
      ...trace.regions.filter(isIteration).flatMap(({ id }) => this.#repetitionFacts(id)),
    ];
    const directed = mergeByKey(gathered, pairKey, mergeFacts).flatMap((fact) => this.#direct(fact));
    this.facts = reduceOrdering(directed).map((fact) => ({
      ...fact,
      certainty: weakest(fact.certainty, this.certaintyOf(fact.from), this.certaintyOf(fact.to)),
    }));
  }

  certaintyOf(step: string): Certainty {
    return this.#history.steps.get(step)?.unconditional && !this.controlled.has(step) ? "always" : "maybe";
  }

  #controlFacts({ controls }: OrderTrace): Fact[] {
    const facts: Fact[] = [];
    for (const { region, controllers, maybeControllers } of controls) {
      for (const to of this.#history.issuedIn.get(region) ?? []) {
        this.controlled.add(to);
        for (const from of [...controllers, ...maybeControllers]) {
          const certainty = controllers.includes(from) ? "always" : "maybe";
          if (from !== to) facts.push({ from, to, kind: "control", certainty });
        }
      }
    }
    return facts;
  }

  #dataFacts({ edges }: SiteGraph): Fact[] {
    const { steps } = this.#history;
    return edges
      .filter(({ kind, from, to }) => kind === "data" && steps.has(from) && (steps.has(to) || to === SINK_ID))
      .map(({ from, to, exact }) => ({ from, to, kind: "data", certainty: "always", exact }));
  }

  #fifoFacts(): Fact[] {
    const steps = [...this.#history.steps.keys()].map((id) => ({ id, actors: this.#actors.get(id)! }));
    return steps.flatMap((earlier, index) =>
      steps
        .slice(index + 1)
        .filter((later) => later.actors.some((actor) => earlier.actors.includes(actor)))
        .map((later): Fact => {
          const certainty = earlier.actors.length === 1 && later.actors.length === 1 ? "always" : "maybe";
          return { from: earlier.id, to: later.id, kind: "fifo", certainty };
        }),
    );
  }

  /** What one round of a loop or fan-out means for the next. */
  #repetitionFacts(region: string): Fact[] {
    const { issuedIn, settledIn, families } = this.#history;
    const steps = [...(issuedIn.get(region) ?? [])];
    const settled = steps.filter((step) => settledIn.get(region)?.has(step));
    const last = settled.at(-1);
    const facts: Fact[] = last ? [{ from: last, to: steps[0]!, kind: "seq", certainty: this.certaintyOf(last) }] : [];
    for (const step of steps) {
      const [actor, ...others] = this.#actors.get(step)!;
      const isAwaited = settled.includes(step);
      // If all rounds ask the same actor, it answers one after another, even if nobody waits for it.
      const queues = !isAwaited && actor !== undefined && others.length === 0 && !families.get(actor)?.length;
      if (queues) facts.push({ from: step, to: step, kind: "fifo", certainty: this.certaintyOf(step) });
      this.repeats.set(step, isAwaited || queues ? "serial" : (this.repeats.get(step) ?? "stack"));
    }
    return facts;
  }

  /** A fact that points backwards can only hold from one round to a later one. Without rounds it is dropped. */
  #direct(fact: Fact): Fact[] {
    const { from, to, kind, viaJump } = fact;
    if (to === SINK_ID) return [fact];
    const source = this.#history.steps.get(from)!;
    if (!viaJump && from !== to && this.#history.steps.get(to)!.last > source.first) return [fact];
    const repeats = this.#history.sharesIteration(from, to) || (from === to && source.last > source.first);
    // A channel's reader may be started before its writer.
    if (!repeats && kind === "data" && this.#history.runsAlongside(to, from)) return [fact];
    return repeats
      ? [{ ...fact, kind: "carry", carryOf: kind === "carry" ? fact.carryOf : kind, exact: undefined }]
      : [];
  }
}

function mergeFacts(first: Fact, later: Fact): Fact {
  return {
    ...first,
    kind: strongerKind(first.kind, later.kind),
    certainty: weakest(first.certainty, later.certainty),
    exact: later.exact || (first.exact ?? later.exact),
    viaJump: first.viaJump && later.viaJump,
    toPhases: first.toPhases && later.toPhases && new Set([...first.toPhases, ...later.toPhases]),
  };
}
