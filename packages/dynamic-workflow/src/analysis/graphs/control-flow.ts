// The control-flow graph: the order in which control passes through the issues of steps and the marks of phases. Its
// phases are those that the preview lists; unlike the causality graph it also has a phase that no step follows.
import { compact, nonEmpty } from "../collections.ts";
import type { AnalysisCore } from "../core.ts";
import { type TracePhase, UNPHASED_ID } from "../order/trace.ts";
import { FlowBuilder, type FlowNode } from "./flow-builder.ts";
import { distinctEdges, FLOW_ABORT, FLOW_ENTRY, FLOW_SINK, type FlowEdge } from "./flow-edges.ts";
import { sortByEnds } from "./ordering.ts";
import { buildTree } from "./region-tree.ts";

export interface ControlFlowGraph {
  nodes: FlowNode[];
  edges: FlowEdge[];
  /** These two only when the script has phases. */
  phases?: FlowPhase[];
  phaseEdges?: FlowEdge[];
  /** The open ones. */
  holes?: { siteId: string; name: string; type: string; phase?: string; tail?: true }[];
}

interface FlowPhase extends Partial<TracePhase> {
  id: string;
  alongside?: string[];
}

export function projectControlFlow({ trace, sites }: AnalysisCore): ControlFlowGraph {
  const allPhases = [{ id: UNPHASED_ID }, ...trace.phases];
  const inPhaseOrder = (ids: Iterable<string>) => {
    const wanted = new Set(ids);
    return allPhases.map(({ id }) => id).filter((id) => wanted.has(id));
  };
  const built = new FlowBuilder(buildTree(trace), inPhaseOrder);
  const { nodes } = built;
  const edges = sortEdges(built.edges, nodes);
  const holes = nonEmpty(
    sites.holes.map(({ id, name, type, tail }) =>
      compact({ siteId: id, name, type, phase: nodes.find(({ site }) => site === id)?.phase, tail }),
    ),
  );
  if (trace.phases.length === 0) return compact({ nodes, edges, holes });

  const byPhase = Map.groupBy(nodes, ({ phase }) => phase);
  const phases = allPhases
    .filter(({ id }) => byPhase.has(id))
    .map((phase) => {
      const alongside = inPhaseOrder(byPhase.get(phase.id)!.flatMap((node) => node.alongside ?? []));
      return compact({ ...phase, alongside: nonEmpty(alongside) });
    });
  return compact({ nodes, edges, phases, phaseEdges: sortEdges(quotientFlow(nodes, edges), phases), holes });
}

/** The names of the phases, and the positions among them of those that are open holes. */
export function collectPhaseNames(flow: ControlFlowGraph | undefined): { phaseNames: string[]; holes: number[] } {
  const named = (flow?.phases ?? []).filter(({ name }) => name !== undefined);
  const isHole = (id: string) => flow?.holes?.some(({ siteId }) => siteId === id);
  return {
    phaseNames: named.map(({ name }) => name!),
    holes: named.flatMap(({ id }, position) => (isHole(id) ? [position] : [])),
  };
}

/** The edges between phases. One that stays inside a phase is kept only when it makes the phase repeat. */
function quotientFlow(nodes: FlowNode[], edges: FlowEdge[]): FlowEdge[] {
  const phaseOf = new Map(nodes.map(({ id, phase }) => [id, phase]));
  return edges
    .map((edge) => ({ ...edge, from: phaseOf.get(edge.from) ?? edge.from, to: phaseOf.get(edge.to) ?? edge.to }))
    .filter(({ from, to, kind }) => from !== to || kind === "loop");
}

function sortEdges(edges: FlowEdge[], ends: { id: string }[]): FlowEdge[] {
  const order = [FLOW_ENTRY, ...ends.map(({ id }) => id), FLOW_SINK, FLOW_ABORT];
  const positions = new Map(order.map((id, position) => [id, position]));
  return sortByEnds(distinctEdges(edges), (id) => positions.get(id)!);
}
