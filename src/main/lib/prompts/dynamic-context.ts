// The facts that may change between messages: the time, the workspace with its MCP servers and its memory, and the
// working folder. They are put before the message, and aren't stored in the transcript.
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import { timeLine } from "@velmora/shared/utils/time-line.ts";
import { buildProjectMemoryBlock } from "../workspaces/project-file.ts";
import { commandWithoutArguments, originOf } from "../workspaces/server-names.ts";
import { defaultDependencies } from "./default-dependencies.ts";
import type { DynamicContextInput, PromptBuilderDependencies } from "./prompt-contracts.ts";

export function buildDynamicContext(
  input: DynamicContextInput,
  dependencies: PromptBuilderDependencies = defaultDependencies,
  now = new Date(),
): string {
  const { workspaceSlug, agentCwd } = input;
  const parts = [timeLine(now)];
  if (workspaceSlug) {
    const state = workspaceState(input, workspaceSlug, dependencies);
    if (state.length > 0) parts.push(["<workspace_state>", ...state, "</workspace_state>"].join("\n"));
    // A workspace in the person's own folder has an "AGENTS.md" instead.
    if (!dependencies.getAgentWorkspaceBySlug(workspaceSlug)?.projectRootPath) {
      parts.push(buildProjectMemoryBlock(dependencies.readWorkspaceProjectFile(workspaceSlug)));
    }
  }
  if (agentCwd) parts.push(`<working_directory>${agentCwd}</working_directory>`);
  return parts.join("\n\n");
}

function workspaceState(
  { workspaceName, specialistMcpServers, allowedMcpServerNames, missingMcpServerNames = [] }: DynamicContextInput,
  workspaceSlug: string,
  dependencies: PromptBuilderDependencies,
): string[] {
  const servers = specialistMcpServers
    ? Object.entries(specialistMcpServers)
    : Object.entries(dependencies.getWorkspaceMcpConfig(workspaceSlug).servers).filter(
        ([name]) => allowedMcpServerNames?.includes(name) ?? true,
      );
  const heading = specialistMcpServers ? "你自带的 MCP 服务器（专员不用工作区的 MCP）:" : "MCP 服务器:";
  return [
    ...(workspaceName ? [`项目: ${workspaceName}`] : []),
    ...(servers.length > 0 ? [heading] : []),
    ...servers.map(([name, server]) => {
      const isMissing = missingMcpServerNames.includes(name);
      const state = isMissing ? "没有连上，这一轮用不了它的工具" : server.enabled ? "已启用" : "已禁用";
      return `- ${name} (${server.type}, ${state}): ${describeServer(server)}`;
    }),
  ];
}

/** Without arguments and paths, which often contain keys. */
function describeServer({ type, command = "", url }: McpServerEntry): string {
  // The file may have been written by hand.
  if (type === "stdio") return typeof command === "string" ? commandWithoutArguments(command) : "";
  return url ? originOf(url) : "";
}
