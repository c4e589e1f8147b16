// Lists everything that an agent can use in a workspace, for pages and bots.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { DescribedMcpServer, WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { describeAbilities } from "@velmora/shared/utils/capabilities/describe-mcp.ts";
import { listSkillsOf } from "../skills/library-choice.ts";
import { getWorkspaceMemorySummary } from "../workspaces/auto-memory.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { listBuiltinMcpServers } from "./builtin-server-list.ts";

export function getWorkspaceCapabilities(workspaceSlug: string, computerUse: ComputerUseStatus): WorkspaceCapabilities {
  const { servers, builtinMcpOverrides } = getWorkspaceMcpConfig(workspaceSlug);
  const { own: skills, library: librarySkills } = listSkillsOf(workspaceSlug);
  return {
    mcpServers: describeMcpServers(servers),
    builtinMcpServers: listBuiltinMcpServers({ workspaceSlug, builtinMcpOverrides, computerUse }),
    skills,
    ...(librarySkills.length > 0 && { librarySkills }),
    memory: getWorkspaceMemorySummary(workspaceSlug),
  };
}

export function describeMcpServers(servers: Record<string, McpServerEntry>): DescribedMcpServer[] {
  return Object.entries(servers).map(([name, entry]) => {
    const { enabled, type } = entry;
    return { name, enabled, type, description: describeAbilities(name, entry) };
  });
}
