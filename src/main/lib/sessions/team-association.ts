// Sessions of the team edition are bound to one of its agents: what it runs with can't be changed here. The personal
// edition makes none, but it may meet one in a store that both have used.
import { isVelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

export const TEAM_AGENT_ASSOCIATION_KEYS = [
  "tenantId",
  "teamAgentId",
  "configVersionId",
  "teamAgentBindingRevision",
] as const;
const TEAM_AGENT_LOCKED_UPDATE_KEYS = [
  "channelId",
  "modelId",
  "workspaceId",
  "permissionMode",
  "attachedDirectories",
  "attachedFiles",
] as const;

/** What a bound session refuses, and in which words. */
const REFUSALS = {
  fork: "TEAM_AGENT_SESSION_FORK_FORBIDDEN",
  rewind: "TEAM_AGENT_SESSION_REWIND_FORBIDDEN",
  move: "TEAM_AGENT_SESSION_WORKSPACE_LOCKED",
  switchMode: "TEAM_AGENT_SESSION_RUNTIME_LOCKED",
  takeChat: "TEAM_AGENT_SESSION_CHAT_MIGRATION_FORBIDDEN",
  assignSpecialist: "Team Agent 会话不能指定专员",
};

export function isBound(
  session: AgentSessionMeta | undefined,
): session is AgentSessionMeta & Required<Pick<AgentSessionMeta, "teamAgentId">> {
  return Boolean(session?.teamAgentId);
}

export function refuseIfBound(session: AgentSessionMeta | undefined, action: keyof typeof REFUSALS): void {
  if (isBound(session)) throw new Error(REFUSALS[action]);
}

/** All four fields or none. With them, the session must name what it runs with. */
export function assertTeamAssociation(session: Partial<AgentSessionMeta>): void {
  if (TEAM_AGENT_ASSOCIATION_KEYS.every((key) => session[key] === undefined)) return;
  const { tenantId, teamAgentId, configVersionId, teamAgentBindingRevision } = session;
  const isBound =
    [tenantId, teamAgentId, configVersionId].every((id) => Number.isInteger(id) && id! > 0) &&
    /^[0-9a-f]{64}$/.test(String(teamAgentBindingRevision));
  const isComplete = session.channelId && session.modelId && session.workspaceId && session.permissionMode;
  if (!isBound || !isComplete) throw new Error("TEAM_AGENT_SESSION_ASSOCIATION_INVALID");
}

export function assertNewTeamAssociation(session: Partial<AgentSessionMeta>): void {
  assertTeamAssociation(session);
  if (session.teamAgentId !== undefined && !isVelmoraPermissionMode(session.permissionMode)) {
    throw new Error("TEAM_AGENT_SESSION_ASSOCIATION_INVALID");
  }
}

export function changesTeamAssociation(updates: Partial<AgentSessionMeta>): boolean {
  return TEAM_AGENT_ASSOCIATION_KEYS.some((key) => key in updates);
}

export function isLockedByTeam(session: AgentSessionMeta, updates: Partial<AgentSessionMeta>): boolean {
  return isBound(session) && TEAM_AGENT_LOCKED_UPDATE_KEYS.some((key) => key in updates);
}
