// Sessions of the team edition are bound to a team agent: what it runs with can't be changed here. The personal edition
// makes none, but it may meet one in a store that both have used.
import { isVelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";

const TEAM_AGENT_ASSOCIATION_KEYS = ["tenantId", "teamAgentId", "configVersionId", "teamAgentBindingRevision"] as const;
const TEAM_AGENT_LOCKED_UPDATE_KEYS = [
  "channelId",
  "modelId",
  "workspaceId",
  "permissionMode",
  "attachedDirectories",
  "attachedFiles",
] as const;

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
  return Boolean(session.teamAgentId) && TEAM_AGENT_LOCKED_UPDATE_KEYS.some((key) => key in updates);
}
