// Carries out a person's answer to a permission, a question or a plan, whether it comes from a page or from the phone.

import type { AskUserResponse, ExitPlanResponse, PermissionBehavior } from "@velmora/shared/types/agent-session.ts";
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import type { Page } from "../../../host/host.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { RunHooks } from "../run/run-needs.ts";
import { isBound } from "../sessions/team-association.ts";
import type { RecordUsage } from "../sessions/transcripts.ts";

/**
 * Each function returns false if the request no longer waits. `page` is told at once, others through the session's
 * stream.
 */
export interface RequestAnswers {
  permission(requestId: string, behavior: PermissionBehavior, page?: Page): boolean;
  askUser(response: AskUserResponse, page?: Page): boolean;
  exitPlan(response: ExitPlanResponse, page?: Page): Promise<boolean>;
}

export interface AnswerNeeds {
  agents: AgentServices;
  hooks: RunHooks;
  recordUsage: RecordUsage;
}

export function createRequestAnswers({ agents, hooks, recordUsage }: AnswerNeeds): RequestAnswers {
  const { sessions, events, permissions, questions, plans } = agents;
  const tellPage = (page: Page | undefined, sessionId: string, event: VelmoraEvent) =>
    page?.send("agent:stream:event", { sessionId, payload: { kind: "velmora_event", event } });
  const tell = (page: Page | undefined, sessionId: string, event: VelmoraEvent) => {
    tellPage(page, sessionId, event);
    events.emit(sessionId, { kind: "velmora_event", event });
  };

  return {
    permission(requestId, behavior, page) {
      const sessionId = permissions.respondToPermission(requestId, behavior);
      if (!sessionId) return false;
      tell(page, sessionId, { type: "permission_resolved", requestId, behavior });
      return true;
    },
    askUser(response, page) {
      const { requestId, answers } = response;
      const sessionId = questions.respondToAskUser(response);
      if (!sessionId) return false;
      recordUsage("user.answered", { requestId, answers }, sessionId);
      tell(page, sessionId, { type: "ask_user_resolved", requestId });
      return true;
    },
    async exitPlan(response, page) {
      const { requestId, action } = response;
      const answered = plans.respondToExitPlanMode(response);
      if (!answered) return false;
      const { sessionId, targetMode } = answered;
      recordUsage("plan.responded", { requestId, action, targetMode }, sessionId);
      try {
        if (action === "deny") await hooks.workflows.cancelForStep(sessionId);
      } finally {
        tell(page, sessionId, { type: "exit_plan_mode_resolved", requestId });
      }
      // The mode of a session that is bound to the team edition isn't changed.
      if (!targetMode || isBound(sessions.getAgentSessionMeta(sessionId))) return true;
      try {
        if (sessions.getAgentSessionMeta(sessionId)) {
          sessions.updateAgentSessionMeta(sessionId, { permissionMode: targetMode });
        }
      } catch (error) {
        // Only logged: the present run has its new mode already, and only the next one will be in plan mode again.
        console.error(`[IPC] ExitPlanMode 持久化 session 权限模式失败: sessionId=${sessionId}`, error);
      }
      tellPage(page, sessionId, { type: "permission_mode_changed", mode: targetMode });
      console.log(`[IPC] ExitPlanMode 权限模式切换: ${targetMode}`);
      return true;
    },
  };
}
