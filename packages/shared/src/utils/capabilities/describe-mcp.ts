// Says in a line what an MCP server is for. The names that people give their servers often don't.
import { MCP_PRESETS } from "../../config/mcp-presets.ts";
import type { McpServerEntry, McpServerTestResult } from "../../types/mcp.ts";
import { redactSecrets } from "../secrets.ts";

export function describeMcpEntry({ type, command, args, url }: McpServerEntry): string {
  return type === "stdio" ? `命令 · ${[command, args].flat().filter(Boolean).join(" ")}` : `网址 · ${url ?? ""}`;
}

/** Describes what the server can do if that is known, otherwise how it is reached. */
export function describeAbilities(
  name: string,
  entry: McpServerEntry & { lastTestResult?: McpServerTestResult },
): string {
  const { success, message = "" } = entry.lastTestResult ?? {};
  const tools = success && /\d+ 个工具：.+/.exec(String(message))?.[0];
  const preset = MCP_PRESETS.find(({ id }) => id === name);
  return tools || preset?.description || redactSecrets(describeMcpEntry(entry), "••••••");
}
