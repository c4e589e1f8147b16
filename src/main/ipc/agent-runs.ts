// Requests that start and steer the runs of agent sessions, and the answers to what a run asks.
import type { AgentRequests } from "@velmora/shared/channels/agent.ts";
import { isVelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import type { Caller } from "../../host/host.ts";
import { recordPersonalUsage } from "../../personal/store.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

type RunRequest = Extract<
  keyof AgentRequests,
  | "agent:active-sessions-snapshot"
  | "agent:send-message"
  | "agent:stop"
  | "agent:pause"
  | "agent:resume"
  | "agent:set-visible-stream-session"
  | `agent:${string}-queued-message${"" | "s"}`
  | "agent:queue-message"
  | "agent:submit-or-enqueue-message"
  | "agent:permission:respond"
  | "agent:ask-user:respond"
  | "agent:exit-plan-mode:respond"
  | "agent:get-pending-requests"
  | "agent:update-session-permission-mode"
>;

export function agentRunHandlers({ services }: IpcContext): Handlers<RunRequest> {
  const { sessions, events, agent, permissions, questions, plans } = services.agents;

  const tellPage = ({ page }: Caller, sessionId: string, event: VelmoraEvent) =>
    page.send("agent:stream:event", { sessionId, payload: { kind: "velmora_event", event } });
  /** The answering page hears of it at once; others through the session's stream. */
  const tell = (from: Caller, sessionId: string, event: VelmoraEvent) => {
    tellPage(from, sessionId, event);
    events.emit(sessionId, { kind: "velmora_event", event });
  };

  return {
    /** A page that has just opened also takes over the runs that no living page follows. */
    "agent:active-sessions-snapshot": ({ page }) => agent.followOrphanedAgentStreams(page),
    /** The start is reserved before anything else, and the request stays open until the run is over. */
    async "agent:send-message"({ page }, input) {
      const start = agent.reserveAgentSessionStart(input.sessionId);
      try {
        await services.later.bots?.startSessionMirrorRun(start);
        await agent.runAgent(input, page, start);
      } finally {
        start.release();
      }
    },
    "agent:stop"(_from, sessionId) {
      services.later.bots?.stopSessionMirrorRun(sessionId);
      return agent.stopAgent(sessionId);
    },
    "agent:pause"(_from, sessionId) {
      if (!sessions.getAgentSessionMeta(sessionId)) throw new Error("会话不存在");
      return agent.pauseAgent(sessionId);
    },
    "agent:resume": ({ page }, sessionId) => agent.resumeAgent(sessionId, page),
    "agent:set-visible-stream-session"({ page }, sessionId) {
      if (sessionId !== null && (typeof sessionId !== "string" || !sessionId)) {
        throw new Error("可见 Agent 会话 ID 非法");
      }
      agent.setVisibleAgentSession(page, sessionId);
    },

    "agent:get-queued-messages": (_from, sessionId) =>
      typeof sessionId === "string" && sessionId ? agent.listQueuedAgentMessages(sessionId) : [],
    "agent:queue-message": (_from, input) => agent.queueAgentMessage(input),
    "agent:submit-or-enqueue-message": ({ page }, input) => agent.submitOrEnqueueAgentMessage(input, page),
    "agent:enqueue-queued-message": ({ page }, input) => agent.enqueueAgentQueuedMessage(input, page),
    "agent:cancel-queued-message": (_from, input) => agent.cancelAgentQueuedMessage(input),
    "agent:move-queued-message": (_from, input) => agent.moveAgentQueuedMessage(input),

    "agent:get-pending-requests": () => ({
      permissions: permissions.getPendingRequests(),
      askUsers: questions.getPendingRequests(),
      exitPlans: plans.getPendingRequests(),
    }),
    "agent:permission:respond"(from, { requestId, behavior }) {
      const sessionId = permissions.respondToPermission(requestId, behavior);
      if (sessionId) tell(from, sessionId, { type: "permission_resolved", requestId, behavior });
    },
    "agent:ask-user:respond"(from, response) {
      const { requestId, answers } = response;
      const sessionId = questions.respondToAskUser(response);
      if (!sessionId) return;
      recordPersonalUsage("user.answered", { requestId, answers }, sessionId);
      tell(from, sessionId, { type: "ask_user_resolved", requestId });
    },
    async "agent:exit-plan-mode:respond"(from, response) {
      const { requestId, action } = response;
      const answered = plans.respondToExitPlanMode(response);
      if (!answered) return;
      const { sessionId, targetMode } = answered;
      recordPersonalUsage("plan.responded", { requestId, action, targetMode }, sessionId);
      try {
        if (action === "deny") await services.later.cancelWorkflowForChild?.(sessionId);
      } finally {
        tell(from, sessionId, { type: "exit_plan_mode_resolved", requestId });
      }
      // The mode of a team session is that of its agent.
      if (!targetMode || sessions.getAgentSessionMeta(sessionId)?.teamAgentId) return;
      try {
        if (sessions.getAgentSessionMeta(sessionId)) {
          sessions.updateAgentSessionMeta(sessionId, { permissionMode: targetMode });
        }
      } catch (error) {
        // The run has its mode already; only the next one will ask for a plan again.
        console.error(`[IPC] ExitPlanMode 持久化 session 权限模式失败: sessionId=${sessionId}`, error);
      }
      tellPage(from, sessionId, { type: "permission_mode_changed", mode: targetMode });
    },

    /** A mode that can't be stored is an error: the person would believe in a plan mode that the next run doesn't have. */
    async "agent:update-session-permission-mode"(_from, sessionId, permissionMode) {
      if (!isVelmoraPermissionMode(permissionMode)) throw new Error(`无效的权限模式: ${permissionMode}`);
      sessions.updateAgentSessionMeta(sessionId, { permissionMode });
      await agent.updateAgentPermissionMode(sessionId, permissionMode);
    },
  };
}
