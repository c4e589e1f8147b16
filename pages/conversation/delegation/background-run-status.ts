// The work in the background of a session: its delegated sessions and its workflows.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { type Atom, type Getter, useAtomValue } from "jotai";
import { type WorkflowTimes, workflowTime } from "../../rules/elapsed-time.ts";
import { steadyAtom } from "../../state/cells.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { delegationGroupStatusAtomFamily, sessionStatusMapAtom } from "../../state/runs.ts";
import { sessionFamily, sessionMapAtom } from "../../state/session-cells.ts";
import { delegatedChildrenAtom } from "../../state/sessions.ts";

const REQUESTS: Atom<ReadonlyMap<string, unknown>>[] = [
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
];

export type BackgroundWorkflowRun = Pick<WorkflowRunView, "status" | "name" | "phase"> & WorkflowTimes;

/** The runs of each session's workflows, newest first. Set by the views that read them from the core. */
export const sessionWorkflowRunsAtom = sessionMapAtom<readonly BackgroundWorkflowRun[]>();

export interface BackgroundRunStatus {
  running: boolean;
  /** Nothing is running, but something can be resumed. */
  paused: boolean;
  /** Something is waiting for the person. */
  waiting: boolean;
  startedAt?: number;
  workflow?: BackgroundWorkflowRun;
  /** The first delegated session that asks the person something. */
  asking?: AgentSessionMeta;
}

export const backgroundRunStatusAtomFamily = sessionFamily((sessionId) =>
  steadyAtom(
    (get): BackgroundRunStatus => {
      const children = get(delegationGroupStatusAtomFamily(sessionId));
      const runs = get(sessionWorkflowRunsAtom).get(sessionId) ?? [];
      const active = runs.find(({ status }) => status === "running" || status === "waiting");
      // Beside sessions that are running, a paused workflow would look like one that is, too.
      const workflow = active ?? (children.running ? undefined : runs.find(({ status }) => status === "paused"));
      const running = children.running || active !== undefined;
      const paused = !running && (children.paused || workflow !== undefined);
      const waiting = active?.status === "waiting" || get(sessionStatusMapAtom).get(sessionId) === "blocked";
      const startedAt = workflow?.startedAt ?? children.startedAt;
      return { running, paused, waiting, startedAt, workflow, asking: findAskingChild(get, sessionId) };
    },
    (a, b) =>
      a.running === b.running &&
      a.paused === b.paused &&
      a.waiting === b.waiting &&
      a.startedAt === b.startedAt &&
      a.workflow === b.workflow &&
      a.asking === b.asking,
  ),
);

function findAskingChild(get: Getter, sessionId: string): AgentSessionMeta | undefined {
  const requests = REQUESTS.map((cell) => get(cell));
  return get(delegatedChildrenAtom)
    .get(sessionId)
    ?.find(({ id }) => requests.some((waiting) => waiting.has(id)));
}

export function useBackgroundRunStatus(sessionId: string): BackgroundRunStatus {
  return useAtomValue(backgroundRunStatusAtomFamily(sessionId));
}

/**
 * How long it has worked. Undefined for paused sessions, of which only the beginning is known, and while it waits for
 * the person.
 */
export function timeOfBackgroundRun(
  { running, waiting, startedAt, workflow }: BackgroundRunStatus,
  now: number,
): number | undefined {
  if (waiting) return undefined;
  if (workflow) return workflowTime(workflow, now);
  return running ? now - (startedAt ?? now) : undefined;
}

export function describeBackgroundRun({ paused, waiting, workflow }: BackgroundRunStatus): string {
  const activity = waiting ? "等待你回应" : "正在运行 · 子工作执行中";
  return [paused ? "任务已暂停" : activity, workflow?.name, workflow?.phase].filter(Boolean).join(" · ");
}
