// Lists and controls the runs of a conversation. The engine is only loaded if the conversation has runs, which most
// don't.
import type { WorkflowControl, WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { sessionOf } from "../run/service-access.ts";
import { isWorkflowId } from "./record-folder.ts";
import { runStore } from "./run-store.ts";
import { liveRunOfStep, liveRuns } from "./workflow-context.ts";

const RECENT_RUNS = 30;

const TARGETS: Record<WorkflowControl, WorkflowRunView["status"][]> = {
  resume: ["paused"],
  pause: ["running", "waiting"],
  cancel: ["running", "waiting", "paused"],
};

let views: typeof import("./run-view.ts") | undefined;

/** Newest first. Without a session, the latest runs of all conversations. */
export async function listWorkflowRuns(sessionId?: string): Promise<WorkflowRunView[]> {
  const list = () => runStore.list(sessionId).sort((a, b) => b.startedAt - a.startedAt);
  if (!views && list().length === 0) return [];
  views ??= await import("./run-view.ts");
  // Listed again after the import, so that records and journals are read at the same moment.
  return list()
    .slice(0, sessionId === undefined ? RECENT_RUNS : undefined)
    .map(views.workflowView);
}

export async function controlWorkflow(id: string, action: WorkflowControl): Promise<void> {
  await (await import("./run-control.ts")).controlWorkflow(id, action);
}

/** `childSessionIds` are the steps of all unfinished runs of the session. */
export async function controlSessionWorkflows(sessionId: string, action: WorkflowControl) {
  const unfinished = (await listWorkflowRuns(sessionId)).filter(({ status }) => TARGETS.cancel.includes(status));
  const targets = unfinished.filter(({ status }) => TARGETS[action].includes(status));
  await Promise.all(targets.map(({ id }) => controlWorkflow(id, action)));
  return {
    controlled: targets.length > 0,
    childSessionIds: unfinished.flatMap(({ steps }) => steps.map((step) => step.sessionId)),
  };
}

/** Returns whether the session is a step of a run in progress. */
export async function cancelWorkflowForChild(stepSessionId: string): Promise<boolean> {
  const live = liveRunOfStep(stepSessionId);
  if (live) await controlWorkflow(live.run.id, "cancel");
  return live !== undefined;
}

/**
 * If a waiting step is resumed or cancelled on its own page, this is done to its whole run. Returns false if there is
 * no such run, and the step must be handled by itself.
 */
export async function controlWorkflowOfStep(stepSessionId: string, action: "resume" | "cancel"): Promise<boolean> {
  const { parentSessionId, sourceDelegationId = "" } = sessionOf(stepSessionId) ?? {};
  const [runId, actor] = sourceDelegationId.split("/");
  if (!parentSessionId || !actor || !isWorkflowId(runId)) return false;
  const live = liveRuns.get(runId);
  // A run in progress notices changes of its steps by itself. If it is just being paused, it can be resumed in a
  // moment.
  if (live && (action === "cancel" || !live.stopping)) return true;
  await live?.done;
  const run = (await listWorkflowRuns(parentSessionId)).find(({ id }) => id === runId);
  if (run?.status !== "paused") return false;
  await controlWorkflow(runId, action);
  return true;
}
