import type { PermissionRequest } from "@velmora/shared/types/agent-session.ts";

/** A tool of an MCP server is named after both. */
export function formatToolName({ sdkDisplayName, toolName }: PermissionRequest): string {
  const [prefix, server, ...tool] = toolName.split("__");
  return sdkDisplayName ?? (prefix === "mcp" && tool.length > 0 ? `${server} / ${tool.join("__")}` : toolName);
}

export interface PermissionDetails {
  /** Shown as it is, in a block of its own. */
  code?: string;
  line?: string;
}

/** What the call is about to do: its command, else its input, else the core's sentence. */
export function describeCall({ command, sdkTitle, toolInput, description }: PermissionRequest): PermissionDetails {
  if (command) return { code: command };
  if (sdkTitle) return {};
  return Object.keys(toolInput).length > 0 ? { code: JSON.stringify(toolInput, null, 2) } : { line: description };
}
