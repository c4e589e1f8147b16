// Lists everything that an agent can use in a workspace, for pages and bots.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { getWorkspaceDisabledLibrarySkills, listUsableLibrarySkills } from "../skills/library-choice.ts";
import { getAllWorkspaceSkills } from "../skills/workspace-skills.ts";
import { getWorkspaceMemorySummary } from "../workspaces/auto-memory.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { listBuiltinMcpServers } from "./builtin-server-list.ts";

export function getWorkspaceCapabilities(workspaceSlug: string, computerUse: ComputerUseStatus): WorkspaceCapabilities {
  const { servers, builtinMcpOverrides } = getWorkspaceMcpConfig(workspaceSlug);
  const skills = getAllWorkspaceSkills(workspaceSlug);
  const ownSlugs = new Set(skills.map(({ slug }) => slug));
  const librarySkills = listUsableLibrarySkills(ownSlugs, getWorkspaceDisabledLibrarySkills(workspaceSlug));
  return {
    mcpServers: Object.entries(servers).map(([name, { enabled, type }]) => ({ name, enabled, type })),
    builtinMcpServers: listBuiltinMcpServers({ workspaceSlug, builtinMcpOverrides, computerUse }),
    skills,
    ...(librarySkills.length > 0 && { librarySkills }),
    memory: getWorkspaceMemorySummary(workspaceSlug),
  };
}
