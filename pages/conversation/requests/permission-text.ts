import type { PermissionRequest } from "@velmora/shared/types/agent-session.ts";

/** For a tool of an MCP server, the name contains both. */
export function formatToolName({ sdkDisplayName, toolName }: PermissionRequest): string {
  const [prefix, server, ...tool] = toolName.split("__");
  return sdkDisplayName ?? (prefix === "mcp" && tool.length > 0 ? `${server} / ${tool.join("__")}` : toolName);
}

export interface PermissionDetails {
  /** Shown unchanged, in a separate block. */
  code?: string;
  line?: string;
}

/** Describes the call by its command, its input, or the core's description. */
export function describeCall({ command, sdkTitle, toolInput, description }: PermissionRequest): PermissionDetails {
  if (command) return { code: command };
  if (sdkTitle) return {};
  return Object.keys(toolInput).length > 0 ? { code: JSON.stringify(toolInput, null, 2) } : { line: description };
}
