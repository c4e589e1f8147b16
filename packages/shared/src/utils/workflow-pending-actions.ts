import type { PendingAgentRequests } from "../types/agent-session.ts";
import type { WorkflowPendingAction } from "../types/workflow.ts";

/** What waits for the user in these sessions: questions first, then tool approvals, then plans, each oldest first. */
export function collectWorkflowPendingActions(
  sessionIds: ReadonlySet<string>,
  pending: PendingAgentRequests,
): WorkflowPendingAction[] {
  const ofKind = (kind: WorkflowPendingAction["kind"], requests: { requestId: string; sessionId: string }[]) =>
    requests.map(({ requestId, sessionId }) => ({ requestId, sessionId, kind }));

  return [
    ...ofKind("question", pending.askUsers),
    ...ofKind("permission", pending.permissions),
    ...ofKind("plan", pending.exitPlans),
  ].filter((action) => sessionIds.has(action.sessionId));
}
