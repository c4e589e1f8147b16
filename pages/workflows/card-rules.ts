// The texts for the cards of drafts and runs.
import { WORKFLOW_STEPS_AT_ONCE } from "@velmora/shared/config/workflow-limits.ts";
import type {
  WorkflowPendingAction,
  WorkflowPreview,
  WorkflowRunView,
  WorkflowStepView,
} from "@velmora/shared/types/workflow.ts";

type RunStatus = WorkflowRunView["status"];

export const WORKFLOW_STATUS_LABELS: Record<RunStatus, string> = {
  running: "正在协作",
  waiting: "等你回应",
  paused: "已暂停",
  completed: "已完成",
  failed: "需要处理",
  cancelled: "已取消",
};

export const STATUS_COLORS: Record<RunStatus, string> = {
  running: "text-running",
  waiting: "text-waiting",
  paused: "text-ink-soft",
  completed: "text-done",
  failed: "text-danger",
  cancelled: "text-ink-soft",
};

export const ACTION_KIND_LABELS: Record<WorkflowPendingAction["kind"], string> = {
  question: "需要你补充",
  permission: "需要操作授权",
  plan: "计划等你确认",
};

/** The labels of a step that was running when its run ended or was paused. */
const HALTED_LABELS: Partial<Record<RunStatus, string>> = { cancelled: "已取消", failed: "已停止", paused: "已暂停" };

export const isAtWork = (status: RunStatus) => status === "running" || status === "waiting";

export const isUnfinished = (status: RunStatus) => isAtWork(status) || status === "paused";

/** Describes each phase: the agents that work in it, and whether they work in parallel. */
export function describeStages({ phases, actors, steps, dependencies }: WorkflowPreview) {
  return (phases.length > 0 ? phases : ["处理与交付"]).map((name) => {
    const own = phases.length > 0 ? steps.filter(({ phase }) => phase === name) : steps;
    const ids = new Set(own.map(({ id }) => id));
    const people = actors.filter(({ id }) => own.some(({ actorId }) => actorId === id)).map((actor) => actor.name);
    const isParallel = people.length > 1 && !dependencies.some(({ from, to }) => ids.has(from) && ids.has(to));
    const most = people.length > WORKFLOW_STEPS_AT_ONCE ? `最多 ${WORKFLOW_STEPS_AT_ONCE} 位` : "";
    return { name, people: [...people, ...(isParallel ? [`${most}同时处理`] : [])].join(" · ") || "整理交付" };
  });
}

/** For a run that has finished all the same. Empty if nobody has failed. */
export function describeFailures({ status, steps }: Pick<WorkflowRunView, "status" | "steps">): string {
  const failed = status === "completed" ? steps.filter((step) => step.status === "failed") : [];
  return failed.length > 0 ? `未完成：${failed.map(({ name }) => name).join("、")}` : "";
}

/** Returns undefined for a running step, which is shown with an animation. */
export function describeStep(
  step: Pick<WorkflowStepView, "status" | "sessionId">,
  run: Pick<WorkflowRunView, "status" | "pendingActions">,
): { label: string; color?: string } | undefined {
  if (step.status === "completed") return { label: "已交付", color: "text-done" };
  if (run.pendingActions.some(({ sessionId }) => sessionId === step.sessionId)) {
    return { label: "等你回应", color: "text-waiting" };
  }
  if (step.status === "failed") return { label: "未完成", color: "text-danger" };
  if (step.status !== "running") return { label: "等待" };
  return isAtWork(run.status) ? undefined : { label: HALTED_LABELS[run.status] ?? "等待" };
}
