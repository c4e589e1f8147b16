// Gives each step of the causality graph its phase, and the phases their order. A step that runs in several phases is
// copied for each, and the copies are connected only where the order of their issues allows it.
import { mergeByKey } from "../collections.ts";
import { type TracePhase, UNPHASED_ID } from "../order/trace.ts";
import { type CausalEdge, type CausalityGraph, type CausalStep, COPY_SEPARATOR, siteOf } from "./causality-graph.ts";
import { type OrderingKind, pairKey, reduceOrdering, sortByEnds, strongerKind, weakest } from "./ordering.ts";
import { copySteps, type StepPair } from "./step-copies.ts";
import type { Fact, StepHistory } from "./step-history.ts";

interface PhaseInputs {
  phases: TracePhase[];
  history: StepHistory;
  controlled: Set<string>;
  /** The graph's edges, between sites. */
  facts: Fact[];
}

/** A site in one of its phases. */
interface End {
  site: string;
  phase: string;
}

export function projectPhaseGraph(graph: CausalityGraph, inputs: PhaseInputs): CausalityGraph {
  if (inputs.phases.length === 0) return graph;
  const { history } = inputs;
  const factOf = new Map(inputs.facts.map((fact) => [pairKey(fact), fact]));
  const endOf = (step: CausalStep): End => ({ site: siteOf(step), phase: step.phase! });

  const choose = (edge: CausalEdge, pairs: StepPair[]) => {
    if (!pairs[0]) return pairs;
    const [source, target] = pairs[0];
    const heads = headPhasesOf(factOf.get(pairKey({ from: siteOf(source), to: siteOf(target) }))!, history);
    const reaching = pairs.filter(([, to]) => heads.includes(to.phase!));
    return admit(edge.kind, reaching, endOf, history);
  };
  const split = copySteps(graph, (step) => phaseCopies(step, inputs), choose);
  const used = new Set(split.steps.map((step) => step.phase));
  const phases = [{ id: UNPHASED_ID }, ...inputs.phases].filter(({ id }) => used.has(id));
  return { ...split, phases, phaseEdges: phaseEdges(inputs) };
}

function claimingPhases(site: string, history: StepHistory): string[] {
  return [...history.steps.get(site)!.byPhase.keys()];
}

function phaseCopies(step: CausalStep, { history, controlled }: PhaseInputs): CausalStep[] {
  const site = siteOf(step);
  const { byPhase } = history.steps.get(site)!;
  return [...byPhase].map(([phase, { unconditional }]) => {
    if (byPhase.size === 1) return { ...step, phase };
    const certainty = weakest(step.certainty, unconditional && !controlled.has(site) ? "always" : "maybe");
    return { ...step, id: step.id + COPY_SEPARATOR + phase, phase, source: site, certainty };
  });
}

/** The phases of the fact's target that the fact is about. */
function headPhasesOf({ to, toPhases }: Fact, history: StepHistory): string[] {
  const claiming = claimingPhases(to, history);
  const named = claiming.filter((phase) => toPhases?.has(phase));
  return named.length > 0 ? named : claiming;
}

/** The pairs whose target can come after their source; all of them when none can, so that no edge disappears. */
function admit<Item>(
  kind: OrderingKind,
  pairs: [Item, Item][],
  endOf: (item: Item) => End,
  history: StepHistory,
): [Item, Item][] {
  if (kind === "fifo" || kind === "carry") return pairs;
  const issuesOf = ({ site, phase }: End) => history.steps.get(site)!.byPhase.get(phase)!;
  const admitted = pairs.filter(([source, target]) => {
    const [from, to] = [endOf(source), endOf(target)];
    return issuesOf(to).last > issuesOf(from).first || history.sharesIteration(from.site, to.site);
  });
  return admitted.length > 0 ? admitted : pairs;
}

function phaseEdges({ facts, history }: PhaseInputs): CausalEdge[] {
  const between = facts.flatMap((fact): Fact[] => {
    const { kind, certainty, carryOf } = fact;
    const heads = headPhasesOf(fact, history).map((phase) => ({ site: fact.to, phase }));
    const pairs = claimingPhases(fact.from, history).flatMap((phase) =>
      heads.map((head): [End, End] => [{ site: fact.from, phase }, head]),
    );
    return (
      admit(kind, pairs, (end) => end, history)
        // Within one phase only a carry says something: that the phase repeats.
        .filter(([from, to]) => from.phase !== to.phase || kind === "carry")
        .map(([from, to]) => ({ from: from.phase, to: to.phase, kind, certainty, carryOf }))
    );
  });
  const merged = mergeByKey(between, pairKey, (first, later) => ({
    ...first,
    kind: strongerKind(first.kind, later.kind),
    certainty: weakest(first.certainty, later.certainty),
    carryOf: first.carryOf ?? later.carryOf,
  }));

  const positions = new Map<string, number>();
  for (const { byPhase } of history.steps.values()) {
    for (const [phase, { first }] of byPhase) positions.set(phase, Math.min(first, positions.get(phase) ?? first));
  }
  const sorted = sortByEnds(merged, (phase) => positions.get(phase)!);
  return reduceOrdering(sorted).map(({ from, to, kind, certainty }) => ({ from, to, kind, certainty }));
}
