import { isVelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import { recordPersonalUsage } from "../../personal/store.ts";
import { createRequestAnswers } from "../lib/approvals/request-answers.ts";
import { getEffectiveProxyUrl } from "../lib/models/proxy-settings.ts";
import { findSessionServers } from "../lib/orchestrator/query/session-servers.ts";
import { isBound } from "../lib/sessions/team-association.ts";
import type { IpcContext, SomeHandlers } from "./handlers.ts";

export function agentRunHandlers({ services }: IpcContext) {
  const { sessions, agent, permissions, questions, plans } = services.agents;
  const answers = createRequestAnswers({ ...services, recordUsage: recordPersonalUsage });

  return {
    /** A new page also takes over the runs whose page was closed. */
    "agent:active-sessions-snapshot": ({ page }) => agent.followOrphanedAgentStreams(page),
    /** Answered when the run has ended. */
    "agent:send-message": ({ page }, input) => agent.runAgent(input, page),
    async "agent:prepare-run"(_from, sessionId) {
      services.agents.prepareRun();
      const session = sessions.getAgentSessionMeta(sessionId);
      if (!session || isBound(session)) return;
      const { owner, servers } = findSessionServers(session, services.hooks.specialists);
      await services.mcpServers.prepare(owner, servers, await getEffectiveProxyUrl());
    },
    "agent:stop"(_from, sessionId) {
      services.hooks.bots.stopSessionMirrorRun(sessionId);
      return agent.stopAgent(sessionId);
    },
    "agent:pause"(_from, sessionId) {
      if (!sessions.getAgentSessionMeta(sessionId)) throw new Error("工作不存在");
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
    "agent:list-queued-messages": () => agent.listAllQueuedAgentMessages(),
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
    "agent:permission:respond": ({ page }, { requestId, behavior }) =>
      void answers.permission(requestId, behavior, page),
    "agent:ask-user:respond": ({ page }, response) => void answers.askUser(response, page),
    "agent:exit-plan-mode:respond": async ({ page }, response) => void (await answers.exitPlan(response, page)),

    /**
     * Fails if the mode can't be stored. Otherwise the person would rely on a plan mode that the next run doesn't have.
     */
    async "agent:update-session-permission-mode"(_from, sessionId, permissionMode) {
      if (!isVelmoraPermissionMode(permissionMode)) throw new Error(`无效的权限模式: ${permissionMode}`);
      sessions.updateAgentSessionMeta(sessionId, { permissionMode });
      await agent.updateAgentPermissionMode(sessionId, permissionMode);
    },
  } satisfies SomeHandlers;
}
