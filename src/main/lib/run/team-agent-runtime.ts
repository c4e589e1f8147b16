// The few rules by which sessions of the team edition run: with what their team agent is bound to, and nothing else. The
// personal edition registers no resolver and has no such sessions.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { AgentSendMessageInput, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { acceptedWorkspaceSkillNames } from "../workspaces/plugin-manifest.ts";

export interface TeamAgentRuntime {
  sessionId: string;
  channelId: string;
  modelId: string;
  workspaceId: string;
  permissionMode: VelmoraPermissionMode;
  systemPrompt: string;
  /** Remote skill to the slug of the local one. */
  skillMappings: Record<string, string>;
  /** Remote tool name to the local MCP server. */
  mcpMappings: Record<string, { localId: string; kind: string }>;
}

export type TeamAgentRuntimeResolver = (sessionId: string) => Promise<TeamAgentRuntime>;

/** Nothing for an ordinary session. */
export async function resolveTeamAgentRuntime(
  session: AgentSessionMeta | undefined,
  resolve: TeamAgentRuntimeResolver | undefined,
): Promise<TeamAgentRuntime | undefined> {
  if (!session?.teamAgentId) return undefined;
  if (!resolve) throw new Error("TEAM_AGENT_RUNTIME_RESOLVER_UNAVAILABLE");
  const runtime = await resolve(session.id);
  if (runtime.sessionId !== session.id) throw new Error("TEAM_AGENT_RUNTIME_SESSION_MISMATCH");
  return runtime;
}

/** Mentions, attachments and whatever else the sender chose are left out. */
export function toTeamAgentInput(input: AgentSendMessageInput, runtime: TeamAgentRuntime): AgentSendMessageInput {
  const { sessionId, userMessage, startedAt } = input;
  const { channelId, modelId, workspaceId, permissionMode } = runtime;
  return {
    ...{ sessionId, userMessage, channelId, modelId, workspaceId, permissionModeOverride: permissionMode },
    triggeredBy: "user",
    ...(startedAt !== undefined && { startedAt }),
  };
}

const VELMORA_CLOUD_TOOL_NAMES: ReadonlySet<string> = new Set(
  [
    "list_projects",
    "list_tasks",
    "list_team_agents",
    "list_formal_tasks",
    "propose_create_task",
    "propose_update_task_status",
    "propose_create_formal_task",
    "propose_cancel_formal_task",
    "propose_invitation",
  ].map((name) => `mcp__velmora_cloud__${name}`),
);

export function isTeamAgentToolAllowed(
  { skillMappings, mcpMappings }: TeamAgentRuntime,
  workspaceSlug: string | undefined,
  toolName: string,
  input: Record<string, unknown>,
): boolean {
  if (toolName === "Skill") {
    const wanted = String(input.skill ?? input.name ?? "");
    return Object.values(skillMappings).some((slug) =>
      acceptedWorkspaceSkillNames(workspaceSlug, slug).includes(wanted),
    );
  }
  if (!toolName.startsWith("mcp__") || VELMORA_CLOUD_TOOL_NAMES.has(toolName)) return true;
  return Object.entries(mcpMappings).some(([remote, { localId }]) => toolName === `mcp__${localId}__${remote}`);
}
