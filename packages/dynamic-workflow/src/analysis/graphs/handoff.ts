// The handoff graph condenses the causality graph into participants, one for each lane in each phase, and the orderings
// that pass work between them within a phase.
import { addNew, compact, getOrCreate, mergeByKey, nonEmpty } from "../collections.ts";
import type { AnalysisCore } from "../core.ts";
import { UNPHASED_ID } from "../order/trace.ts";
import { type CausalityGraph, type CausalStep, siteOf } from "./causality-graph.ts";
import { type Ordering, pairKey, reduceOrdering, sortByEnds } from "./ordering.ts";
import type { SiteGraph } from "./site-graph.ts";

/** A larger family of actors is drawn as one participant. */
const FANOUT_EXPAND_CAP = 8;

export interface HandoffGraph {
  /** Phase by phase, each after those that hand work to it. */
  participants: Participant[];
  handoffs: Handoff[];
}

export interface Participant {
  id: string;
  lane: string;
  phase: string;
  steps: string[];
  /** Of the actors that a fan-out makes: one of a known number, or all of them. */
  member?: { index: number; of: number };
  many?: true;
}

export interface Handoff {
  from: string;
  to: string;
  /** It only passes work on to a later round. */
  back?: true;
  types?: string[];
}

export function projectHandoffGraph(core: AnalysisCore, causality: CausalityGraph, sites: SiteGraph): HandoffGraph {
  const steps = new Map(causality.steps.map((step) => [step.id, step]));
  const groupOf = (step: CausalStep) => `${step.phase ?? UNPHASED_ID}:${step.lane}`;
  const groups = new Map<string, Participant[]>();
  for (const step of causality.steps) {
    const group = getOrCreate(groups, groupOf(step), () => createParticipants(core, groupOf(step), step));
    for (const participant of group) participant.steps.push(step.id);
  }

  const pairs = causality.edges.flatMap((edge): Ordering[] => {
    const [source, target] = [steps.get(edge.from)!, steps.get(edge.to)!];
    if (source.phase !== target.phase || source.lane === target.lane) return [];
    const kind = edge.kind === "carry" ? "carry" : "seq";
    const receivers = groups.get(groupOf(target))!;
    return groups
      .get(groupOf(source))!
      .flatMap((from) => receivers.map((to): Ordering => ({ from: from.id, to: to.id, kind, carryOf: "seq" })));
  });
  const reduced = reduceOrdering(
    mergeByKey(pairs, pairKey, (first, later) => (first.kind === "carry" ? later : first)),
  );

  // They were made in the order of their first steps and members, which the sort keeps for equal ranks.
  const created = [...groups.values()].flat();
  const forward = reduced.filter(({ kind }) => kind !== "carry");
  const ranks = longestPathRanks(created, forward);
  const participants = (causality.phases ?? [{ id: UNPHASED_ID }]).flatMap(({ id }) =>
    created.filter(({ phase }) => phase === id).sort((a, b) => ranks.get(a.id)! - ranks.get(b.id)!),
  );

  const sitesOf = new Map(
    created.map(({ id, steps: own }) => [id, new Set(own.map((step) => siteOf(steps.get(step)!)))]),
  );
  const typed = sites.edges.filter(({ kind, type }) => kind === "data" && type);
  const handoffs = reduced.map(({ from, to, kind }): Handoff => {
    const passed = typed.filter((edge) => sitesOf.get(from)!.has(edge.from) && sitesOf.get(to)!.has(edge.to));
    const types = nonEmpty([...new Set(passed.map(({ type }) => type!))]);
    return compact({ from, to, back: kind === "carry" || undefined, types });
  });
  const positions = new Map(participants.map(({ id }, position) => [id, position]));
  return { participants, handoffs: sortByEnds(handoffs, (id) => positions.get(id)!) };
}

function createParticipants(core: AnalysisCore, id: string, { lane, phase = UNPHASED_ID }: CausalStep): Participant[] {
  const size = familyMultiplicity(core, lane);
  if (size === "single") return [{ id, lane, phase, steps: [] }];
  if (size === "many") return [{ id, lane, phase, steps: [], many: true }];
  return Array.from({ length: size }, (_, index) => {
    return { id: `${id}[${index}]`, lane, phase, steps: [], member: { index, of: size } };
  });
}

function familyMultiplicity({ sites }: AnalysisCore, lane: string): "single" | "many" | number {
  let within = sites.actors.find(({ id }) => id === lane)?.within;
  if (!within) return "single";
  let size = 1;
  // Through recursion two fan-outs can lie within each other.
  const seen = new Set<string>();
  while (within) {
    const fanOut = sites.fanouts.find(({ id }) => id === within);
    if (!fanOut?.cardinality || !addNew(seen, within)) return "many";
    size *= fanOut.cardinality;
    within = fanOut.within;
  }
  return size > FANOUT_EXPAND_CAP ? "many" : size;
}

/** For each node, the length of the longest chain of edges that ends at it. An edge that closes a cycle doesn't count. */
function longestPathRanks(nodes: { id: string }[], edges: Ordering[]): Map<string, number> {
  const outgoing = Map.groupBy(edges, ({ from }) => from);
  const visited = new Set<string>();
  /** In the order of their completion, each with the successors that count. */
  const finished = new Map<string, string[]>();
  const visit = (id: string): void => {
    if (!addNew(visited, id)) return;
    const successors = (outgoing.get(id) ?? []).map(({ to }) => to);
    successors.forEach(visit);
    // A successor that is not finished by now is still open on the path.
    const counting = successors.filter((successor) => finished.has(successor));
    finished.set(id, counting);
  };
  for (const { id } of nodes) visit(id);

  const ranks = new Map(nodes.map(({ id }) => [id, 0]));
  for (const [id, successors] of [...finished].reverse()) {
    for (const successor of successors) ranks.set(successor, Math.max(ranks.get(successor)!, ranks.get(id)! + 1));
  }
  return ranks;
}
