// What the person is shown before a run, and the phases that the engine stamps on what it starts.
import type { WorkflowPreview } from "@velmora/shared/types/workflow.ts";
import type { WorkflowGraphs } from "../analysis/analyze.ts";
import { addTo, compact } from "../analysis/collections.ts";
import type { AnalysisCore } from "../analysis/core.ts";
import { collectPhaseNames } from "../analysis/graphs/control-flow.ts";

const UNNAMED_ACTOR = "协作专员";

export function buildPreview({ core, causality, flow }: WorkflowGraphs): WorkflowPreview {
  const nameOf = (phase: string | undefined) => causality.phases?.find(({ id }) => id === phase)?.name;
  return {
    phases: collectPhaseNames(flow).phaseNames,
    actors: core.sites.actors.map(({ id, name = UNNAMED_ACTOR }) => ({ id, name })),
    steps: causality.steps.map(({ id, lane, label, phase }) =>
      compact({ id, actorId: lane, label, phase: nameOf(phase) }),
    ),
    dependencies: causality.edges.map(({ from, to }) => ({ from, to })),
  };
}

/** A site that runs in several phases is left out, so that the run's current phase counts for it. */
export function collectSitePhases({ trace }: AnalysisCore): Map<string, string> {
  const claims = new Map<string, Set<string>>();
  for (const event of trace.events) {
    if (event.at === "issue") addTo(claims, event.step, event.phase);
    else if (event.at === "actor") addTo(claims, event.actor, event.phase);
  }
  const sitePhases = new Map<string, string>();
  for (const [site, phases] of claims) {
    const only = phases.size === 1 && trace.phases.find(({ id }) => phases.has(id));
    if (only) sitePhases.set(site, only.name);
  }
  return sitePhases;
}
