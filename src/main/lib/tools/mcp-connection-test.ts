// Tests an MCP server for the page on which people enter it. If the server is running already, that one is used, since
// a second one might find its port or its files in use.
import { stripVTControlCharacters } from "node:util";
import type { McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import { CONNECTION_CLOSED, closeTransport, connectClient, listAllMcpTools } from "./mcp-client.ts";
import { type McpServerRuntimeConfig, startLimitMs, withProxy } from "./mcp-config.ts";
import type { McpConnections } from "./mcp-connections.ts";
import { describeMcpFailure } from "./mcp-failure.ts";
import { hideMcpSecrets } from "./mcp-redaction.ts";
import { createTransport } from "./mcp-transport.ts";

const MAX_NAMES = 20;
const KEPT_OUTPUT = 32_000;
const SHOWN_LINES = 8;
const SHOWN_OUTPUT = 600;
const OLD_IN_USE = "有工作还在用这个服务器原来的进程，它可能占着端口或文件。等这项工作结束后再测试一次。";
/** Left out, so that the actual error can be seen. */
const STACK_FRAME = /^\s+at\s/;

/** Never rejects. */
export async function testMcpServerConnection(
  name: string,
  entry: McpServerRuntimeConfig,
  proxyUrl?: string,
  running?: Pick<McpConnections, "takeForTrial">,
): Promise<McpServerTestResult> {
  const config = withProxy(entry, proxyUrl);
  const { client, isOldInUse } = (await running?.takeForTrial(name, config)) ?? {};
  // If the running server doesn't answer, this says nothing about the new entry, so another one is started.
  const found = client && (await listAllMcpTools(client, startLimitMs(config)).catch(() => undefined));
  if (found) return { success: true, message: describeTools(found) };
  const errorOutput = collectErrorOutput(config);
  try {
    const open = createTransport(name, config, errorOutput.add);
    if (!open) return { success: false, message: "配置不完整，请填写启动命令或 MCP 地址" };
    try {
      const client = await connectClient(name, config, open, "velmora-mcp-connection-test");
      return { success: true, message: describeTools(await listAllMcpTools(client)) };
    } finally {
      await closeTransport(open);
    }
  } catch (error) {
    const hasEnded = (error as { code?: unknown }).code === CONNECTION_CLOSED;
    const hint = isOldInUse && hasEnded ? `${OLD_IN_USE}\n` : "";
    const message = `连接失败：${describeMcpFailure(error, config)}\n${hint}${errorOutput.lastLines()}`;
    return { success: false, message: message.trimEnd() };
  }
}

/** Keeps the end of a program's error output, which explains why it has failed. */
function collectErrorOutput(config: McpServerRuntimeConfig) {
  let output = "";
  const cleaned = () => hideMcpSecrets(stripVTControlCharacters(output), config);
  return {
    add(text: string): void {
      output += text;
      if (output.length > 2 * KEPT_OUTPUT) output = cleaned().slice(-KEPT_OUTPUT);
    },
    lastLines(): string {
      const lines = cleaned()
        .split(/\r?\n/)
        .filter((line) => line.trim() && !STACK_FRAME.test(line));
      return lines.slice(-SHOWN_LINES).join("\n").slice(-SHOWN_OUTPUT);
    },
  };
}

function describeTools(tools: readonly { name: string }[]): string {
  const found = `连接成功，发现 ${tools.length} 个工具`;
  if (tools.length === 0) return `${found}；此服务未提供工具`;
  const names = tools.slice(0, MAX_NAMES).map(({ name }) => name);
  return `${found}：${names.join("、")}${tools.length > MAX_NAMES ? "…" : ""}`;
}
