// Finds the session in which a task runs: that of its last run if possible, or a new one.
import { AUTOMATION_DEFAULT_SESSION_MODE } from "@velmora/shared/config/automation-defaults.ts";
import type { Automation } from "@velmora/shared/types/automation.ts";
import { listAskingSessions } from "../approvals/pending-requests.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { AutomationStore } from "./automation-store.ts";
import { getSessionContextUsageRatio } from "./context-usage.ts";

const DAILY_CONTEXT_ROLLOVER_THRESHOLD = 0.7;

export function chooseRunSession(
  automation: Automation,
  now: number,
  agents: AgentServices,
  store: AutomationStore,
  isTrial = false,
) {
  const { id, channelId, workspaceId, modelId, lastSessionId } = automation;
  if (lastSessionId && canReuse(automation, lastSessionId, now, agents)) return lastSessionId;
  const initial = { sourceAutomationId: id, agentRuntime: "pi" } as const;
  const title = nameRun(automation, now, isTrial);
  const session = agents.sessions.createAgentSession({ title, channelId, workspaceId, modelId, initial });
  store.setLastSessionId(id, session.id);
  return session.id;
}

/** Such as "每天日报 12月19日", unless the task has only one session. */
function nameRun({ name, scheduleType, scheduledAt = 0, sessionMode }: Automation, now: number, isTrial: boolean) {
  // The run at the planned time gets the name itself. On the same day, it goes on in this session.
  if (scheduleType === "once" && isTrial && dayOf(scheduledAt) !== dayOf(now)) return `${name}（手动运行）`;
  const date = new Date(now);
  return scheduleType === "once" || sessionMode === "reuse"
    ? name
    : `${name} ${date.getMonth() + 1}月${date.getDate()}日`;
}

function canReuse(automation: Automation, sessionId: string, now: number, agents: AgentServices): boolean {
  const { agent, sessions } = agents;
  const { id, workspaceId, lastRunAt, sessionMode = AUTOMATION_DEFAULT_SESSION_MODE } = automation;
  const refuse = (reason: string, log = console.log) => {
    log(`[定时任务] ${id} ${reason}，本次自动开新会话`);
    return false;
  };
  const session = sessions.getAgentSessionMeta(sessionId);
  if (!session) return false;
  if (session.automationGraduated) return refuse("上次会话已被用户接管");
  if (session.workspaceId !== workspaceId) return refuse("上次会话项目已变化", console.warn);
  // An interrupted run blocks its session until somebody resumes or stops it, and one that asks until it is answered. So
  // another session is used.
  const isBlocked = agent.isAgentSessionActive(sessionId)
    ? listAskingSessions(agents).has(sessionId)
    : session.durablePending;
  if (isBlocked) return refuse("上次会话还有未完成的运行");
  if (sessionMode === "reuse") return true;
  if (sessionMode !== "daily" || !lastRunAt || dayOf(lastRunAt) !== dayOf(now)) return false;
  const ratio = getSessionContextUsageRatio(sessionId) ?? 0;
  if (ratio < DAILY_CONTEXT_ROLLOVER_THRESHOLD) return true;
  return refuse(`上下文占用 ${(ratio * 100).toFixed(1)}% 已达阈值 ${DAILY_CONTEXT_ROLLOVER_THRESHOLD * 100}%`);
}

const dayOf = (time: number) => new Date(time).toDateString();
