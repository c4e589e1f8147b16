// MCP servers are configured for a workspace or for a specialist. This is called their scope.
import { type AgentPersona, BUILTIN_VELMORA_AGENT_ID } from "@velmora/shared/types/specialist.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { describeAbilities } from "@velmora/shared/utils/capabilities/describe-mcp.ts";
import { workspaceLabel } from "@velmora/shared/utils/workspace-label.ts";
import {
  findMcpEntry,
  listMcpServers,
  type McpSet,
  mergeMcpEntry,
  type NamedMcpEntry,
  type StoredMcpEntry,
  serversOf,
  withMcpEntry,
} from "./mcp-entries.ts";
import { changeWorkspaceMcpServer, readWorkspaceMcpServers } from "./workspace-mcp.ts";

export interface McpScope {
  scope: "workspace" | "agent";
  /** The slug of the workspace, or the id of the specialist. */
  scopeId: string;
  scopeName: string;
}

/** A configured server. */
export interface McpConfigRow extends McpScope {
  name: string;
  enabled: boolean;
  /** What the server can do, if that is known. */
  abilities: string;
  /** Whether its last test has failed. */
  hasFailed: boolean;
}

export const SCOPE_LABELS = { workspace: "项目", agent: "专员" };

export const scopeKey = ({ scope, scopeId }: McpScope): string => `${scope}:${scopeId}`;

/** Lists the workspaces, then the specialists. The main agent has no servers of its own. */
export async function listMcpScopes(): Promise<(McpScope & { readServers(): Promise<McpSet> })[]> {
  const [workspaces, agents] = await Promise.all([
    pageBridge.listAgentWorkspaces(),
    pageBridge.agentMarket.listAgents(),
  ]);
  const ofWorkspace = (workspace: AgentWorkspace) => ({
    scope: "workspace" as const,
    scopeId: workspace.slug,
    scopeName: workspaceLabel(workspace),
    readServers: () => readWorkspaceMcpServers(workspace.slug),
  });
  const ofAgent = (agent: AgentPersona) => ({
    scope: "agent" as const,
    scopeId: agent.id,
    scopeName: agent.name,
    readServers: async () => serversOf(agent),
  });
  return [...workspaces.map(ofWorkspace), ...agents.filter(({ id }) => id !== BUILTIN_VELMORA_AGENT_ID).map(ofAgent)];
}

export async function listMcpConfigRows(): Promise<McpConfigRow[]> {
  const lists = (await listMcpScopes()).map(async ({ readServers, ...scope }) => {
    const servers = await readServers().catch((cause) => {
      throw new Error(`无法读取项目「${scope.scopeName}」的应用配置，请刷新重试。`, { cause });
    });
    return toMcpConfigRows(scope, servers);
  });
  return (await Promise.all(lists)).flat();
}

function toMcpConfigRows(scope: McpScope, servers: McpSet): McpConfigRow[] {
  return listMcpServers(servers).map(({ name, entry }) => ({
    ...scope,
    name,
    enabled: entry.enabled === true,
    abilities: describeAbilities(name, entry),
    hasFailed: entry.lastTestResult?.success === false,
  }));
}

/**
 * Changes one entry in the current configuration of the scope. A new server (without `read`) never replaces an existing
 * one. If the entry was deleted or the same members were changed elsewhere, nothing is written.
 */
export async function saveToMcpScope(
  { scope, scopeId }: McpScope,
  { name, entry }: NamedMcpEntry,
  read?: StoredMcpEntry,
): Promise<void> {
  const replace = (stored: StoredMcpEntry | undefined) => {
    const label = SCOPE_LABELS[scope];
    if (!read && stored) throw new Error(`这个${label}已经有同名的 MCP；请修改名称或在${label}设置中编辑`);
    if (!read || !stored) {
      if (read) throw new Error("这项配置已被删除，请返回列表刷新。");
      return entry;
    }
    const merged = mergeMcpEntry({ read, typed: entry, now: stored });
    if (!merged) throw new Error("这项配置刚刚在别处改过。你填的内容会留着，请关闭后重新打开，核对后再保存。");
    return merged;
  };
  if (scope === "workspace") {
    await changeWorkspaceMcpServer(scopeId, name, replace);
    return;
  }
  const agent = (await pageBridge.agentMarket.listAgents()).find(({ id }) => id === scopeId);
  if (!agent) throw new Error("请先选择一个专员");
  const servers = serversOf(agent);
  const mcpServers = withMcpEntry(servers, name, replace(findMcpEntry(servers, name)));
  await pageBridge.agentMarket.updateAgent(scopeId, { mcpServers });
}
