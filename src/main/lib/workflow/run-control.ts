// Pauses, resumes and cancels one run.
import type { WorkflowControl, WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import type { AgentServices } from "../run/contracts.ts";
import { awayDisks } from "../storage/away-disks.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";
import { removeUnusedOutputFolder } from "./output-folder.ts";
import { driveInBackground } from "./run-service.ts";
import { runStore } from "./run-store.ts";
import { isUnfinished, workflowView } from "./run-view.ts";
import { compileWorkflow } from "./workflow-compiler.ts";
import { abortRun, type Workflows } from "./workflows.ts";

/** When a pause or a cancel is done, the run and its steps have ended. */
export function controlWorkflow(workflows: Workflows, id: string, action: WorkflowControl): Promise<void> {
  return withAgentDataScope(async () => {
    await awayDisks.ask([runStore.read(id).cwd]);
    if (action === "resume") return resume(workflows, id);
    if (action !== "pause" && action !== "cancel") throw new Error("工作流操作无效");
    return halt(workflows, id, action);
  });
}

async function resume(workflows: Workflows, id: string): Promise<void> {
  const readPaused = (whenLive: string) => {
    const run = runStore.read(id);
    if (run.cancelled) throw new Error("此工作流不能恢复");
    if (workflows.liveRuns.has(id)) throw new Error(whenLive);
    if (workflowView(workflows, run).status !== "paused") throw new Error("仅暂停或中断的工作流可恢复");
    return run;
  };
  const compiled = await compileWorkflow(readPaused("此工作流不能恢复").input.script, { isKnown: true });
  // Read again, since the run may have changed during the compilation.
  driveInBackground(workflows, readPaused("工作流已在继续运行"), compiled, String);
}

async function halt(workflows: Workflows, id: string, action: "pause" | "cancel"): Promise<void> {
  const live = workflows.liveRuns.get(id);
  const run = live?.run ?? runStore.read(id);
  const view = workflowView(workflows, run);
  if (!isUnfinished(view)) return;
  try {
    if (action === "cancel") runStore.write(Object.assign(run, { cancelled: true, completedAt: Date.now() }));
  } finally {
    // Even if the record can't be written, the run must stop.
    if (live) abortRun(live, action === "cancel" ? "user" : "interrupted");
  }
  await live?.done;
  if (action === "cancel") {
    await stopWaitingSteps(workflows.agents, view);
    await removeUnusedOutputFolder(run);
  }
  workflows.notifyChanged(run.input.sessionId);
}

/** Stops the steps that could still be resumed. Otherwise they would run again when the conversation is resumed. */
async function stopWaitingSteps({ agent, sessions }: AgentServices, { steps }: WorkflowRunView): Promise<void> {
  const waiting = steps.filter(({ sessionId }) => sessions.getAgentSessionMeta(sessionId)?.durablePending);
  await Promise.all(
    waiting.map(({ sessionId }) =>
      agent.stopAgent(sessionId).catch((error) => console.error(`[Workflow] 停止步骤失败: ${sessionId}`, error)),
    ),
  );
}
