// Tries one MCP server for the page on which a person writes its entry. Connections of runs are neither used nor touched.
import type { McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import { type McpServerRuntimeConfig, withProxy } from "./mcp-config.ts";
import { closeTransport, connectClient, listAllMcpTools } from "./mcp-connections.ts";
import { redactMcpError } from "./mcp-redaction.ts";
import { createTransport } from "./mcp-transport.ts";

const MAX_NAMES = 20;

/** Never rejects. */
export async function testMcpServerConnection(
  name: string,
  entry: McpServerRuntimeConfig,
  proxyUrl?: string,
): Promise<McpServerTestResult> {
  const config = withProxy(entry, proxyUrl);
  try {
    const open = createTransport(name, config);
    if (!open) return { success: false, message: "配置不完整，请填写启动命令或 MCP 地址" };
    try {
      const client = await connectClient(name, config, open, "velmora-mcp-connection-test");
      return { success: true, message: describeTools(await listAllMcpTools(client)) };
    } finally {
      await closeTransport(open);
    }
  } catch (error) {
    return { success: false, message: `连接失败：${redactMcpError(error, config)}` };
  }
}

function describeTools(tools: readonly { name: string }[]): string {
  const found = `连接成功，发现 ${tools.length} 个工具`;
  if (tools.length === 0) return `${found}；此服务未提供工具`;
  const names = tools.slice(0, MAX_NAMES).map(({ name }) => name);
  return `${found}：${names.join("、")}${tools.length > MAX_NAMES ? "…" : ""}`;
}
