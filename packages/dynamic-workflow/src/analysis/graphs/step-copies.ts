// Replaces steps by copies of themselves, and their edges by edges between the copies.
import { compact } from "../collections.ts";
import type { CausalEdge, CausalityGraph, CausalStep } from "./causality-graph.ts";
import { weakest } from "./ordering.ts";

export type StepPair = [from: CausalStep, to: CausalStep];

/**
 * `copiesOf` gives the step alone when it stays whole. `choose` picks among the pairs of copies that an edge with a
 * copied end may become.
 */
export function copySteps(
  graph: CausalityGraph,
  copiesOf: (step: CausalStep) => CausalStep[],
  choose: (edge: CausalEdge, pairs: StepPair[]) => StepPair[] = (_, pairs) => pairs,
): CausalityGraph {
  const copies = new Map(graph.steps.map((step) => [step.id, copiesOf(step)]));
  const edges = graph.edges.flatMap((edge) => {
    const pairs = copies.get(edge.from)!.flatMap((from) => copies.get(edge.to)!.map((to): StepPair => [from, to]));
    if (pairs.length === 1) return [edge];
    // Only asks to the same actor stand in its queue.
    const possible = pairs.filter(([from, to]) => edge.kind !== "fifo" || from.lane === to.lane);
    return choose(edge, possible).map(([from, to]) => {
      return { ...edge, from: from.id, to: to.id, certainty: weakest(edge.certainty, from.certainty, to.certainty) };
    });
  });
  const fedBy = graph.sink?.fedBy.flatMap((id) => copies.get(id)!.map((copy) => copy.id));
  return compact({ ...graph, steps: [...copies.values()].flat(), edges, sink: fedBy && { fedBy } });
}
