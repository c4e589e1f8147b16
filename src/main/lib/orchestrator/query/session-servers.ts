// The MCP servers that a session uses: those of its specialist, or else those of its workspace.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { McpServerLaunchConfig, SpecialistServices } from "../../run/run-needs.ts";
import type { RunBinding } from "../../run/team-edition.ts";
import { resolveSessionSpecialist } from "../../sessions/session-specialist.ts";
import { specialistHolder, workspaceHolder } from "../../tools/mcp-config.ts";
import { getAgentWorkspace, getWorkspaceFilesPath } from "../../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig } from "../../workspaces/workspace-mcp.ts";
import { buildMcpServers } from "./mcp-servers.ts";

export interface SessionServers {
  servers: Record<string, McpServerLaunchConfig>;
  /** Who needs them, for the connections that several sessions share. */
  owner: string;
}

type Entries = Readonly<Record<string, McpServerEntry>>;

export function launchSessionServers(
  session: AgentSessionMeta,
  workspace: AgentWorkspace | undefined,
  entries: { specialist?: Entries; workspace?: Entries },
  binding: RunBinding = {},
): SessionServers {
  const servers = buildMcpServers(entries.specialist ?? entries.workspace ?? {}, {
    cwd: workspace && getWorkspaceFilesPath(workspace.slug),
    allowedNames: binding.mcpServers?.names,
  });
  const owner = entries.specialist
    ? specialistHolder(session.specialistId ?? "", workspace?.slug)
    : (binding.mcpServers?.holder ?? workspaceHolder(workspace?.slug ?? ""));
  return { servers, owner };
}

/** Between runs. */
export function findSessionServers(
  session: AgentSessionMeta,
  { getSpecialistMcpServers }: Pick<SpecialistServices, "getSpecialistMcpServers">,
): SessionServers {
  const workspace = session.workspaceId ? getAgentWorkspace(session.workspaceId) : undefined;
  const specialist = resolveSessionSpecialist(session);
  return launchSessionServers(session, workspace, {
    specialist: specialist && getSpecialistMcpServers(specialist),
    workspace: workspace && getWorkspaceMcpConfig(workspace.slug).servers,
  });
}
