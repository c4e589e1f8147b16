// Sessions that run as a specialist. Such a session keeps a copy of the specialist's name, instructions and skills. The
// MCP servers are read from the specialist each time, so that their passwords aren't stored in the session's record.
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { AgentPersona, SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { listLibrarySkillMetas } from "../skills/library-choice.ts";
import { describeMcpServers } from "../tools/workspace-capabilities.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { getAgentPersona, isBuiltinAgentPersona } from "./specialist-store.ts";

export function snapshotAgentPersona(persona: AgentPersona): SpecialistSnapshot {
  const { id, name, avatar, instructions, skills, connections, updatedAt } = persona;
  if (isBuiltinAgentPersona(id)) throw new Error("Velmora Agent 不需要作为专员指定");
  return {
    id,
    name,
    avatar,
    instructions,
    skills: skills === "all" ? skills : [...skills],
    ...(connections && { connections: [...connections] }),
    personaUpdatedAt: updatedAt,
  };
}

/** Fails if the specialist can't be given work. */
export function snapshotWorkingPersona(id: string): SpecialistSnapshot {
  const persona = getAgentPersona(id);
  if (!persona) throw new Error("这位专员已被删除");
  if (persona.enabled === false) throw new Error("这位专员已停用，请先启用");
  return snapshotAgentPersona(persona);
}

/** Empty if the specialist was deleted. */
export function getSpecialistMcpServers({ id }: Pick<SpecialistSnapshot, "id">): Record<string, McpServerEntry> {
  return (getAgentPersona(id)?.mcpServers ?? {}) as Record<string, McpServerEntry>;
}

/** What a specialist's session can use: the specialist's own skills and servers, and not those of the workspace. */
export function specialistCapabilitiesView(
  capabilities: WorkspaceCapabilities,
  snapshot: SpecialistSnapshot,
): WorkspaceCapabilities {
  const { skills } = snapshot;
  return {
    ...capabilities,
    skills: [],
    librarySkills: listLibrarySkillMetas()
      .filter(({ slug }) => skills === "all" || skills.includes(slug))
      .map(({ origin: _, ...skill }) => ({ ...skill, libraryEnabled: skill.enabled })),
    mcpServers: describeMcpServers(getSpecialistMcpServers(snapshot)),
  };
}

/**
 * False only for tools of the workspace's servers. If both have a server with the same name, it is the specialist's.
 */
export function isSpecialistToolAllowed(
  snapshot: SpecialistSnapshot,
  workspaceSlug: string,
  toolName: string,
): boolean {
  if (!toolName.startsWith("mcp__")) return true;
  const isOneOf = (servers: object) => Object.keys(servers).some((name) => toolName.startsWith(`mcp__${name}__`));
  return isOneOf(getSpecialistMcpServers(snapshot)) || !isOneOf(getWorkspaceMcpConfig(workspaceSlug).servers);
}
