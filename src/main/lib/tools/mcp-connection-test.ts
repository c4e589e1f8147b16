// Tries one MCP server for the page on which a person writes its entry. Connections of runs are neither used nor touched.
import { stripVTControlCharacters } from "node:util";
import { ErrorCode } from "@modelcontextprotocol/sdk/types.js";
import type { McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import { type McpServerRuntimeConfig, withProxy } from "./mcp-config.ts";
import { closeTransport, connectClient, listAllMcpTools } from "./mcp-connections.ts";
import { hideMcpSecrets, redactMcpError } from "./mcp-redaction.ts";
import { createTransport } from "./mcp-transport.ts";

const MAX_NAMES = 20;
const KEPT_OUTPUT = 32_000;
const SHOWN_LINES = 8;
const SHOWN_OUTPUT = 600;
/** Such lines would push the reason out of sight. */
const STACK_FRAME = /^\s+at\s/;
/** What the codes of common failures mean, since their own words are English and short. */
const REASONS: Record<string, string> = {
  ENOENT: "找不到这个命令，请检查拼写，或先安装它",
  [ErrorCode.ConnectionClosed]: "程序没有应答就退出了",
  ECONNREFUSED: "这个地址没有服务在运行",
  ENOTFOUND: "找不到这个网址，请检查拼写和网络",
  401: "服务器要求登录，或不接受填写的密钥",
  404: "服务器上没有这个路径",
};

/** Never rejects. */
export async function testMcpServerConnection(
  name: string,
  entry: McpServerRuntimeConfig,
  proxyUrl?: string,
): Promise<McpServerTestResult> {
  const config = withProxy(entry, proxyUrl);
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
    const message = `连接失败：${redactMcpError(error, config)}${reasonOf(error)}\n${errorOutput.lastLines()}`;
    return { success: false, message: message.trimEnd() };
  }
}

function reasonOf(error: unknown): string {
  const { code, cause } = error as { code?: string | number; cause?: { code?: string } };
  const reason = REASONS[code ?? cause?.code ?? ""];
  return reason ? `（${reason}）` : "";
}

/** The end of what a program has written to its standard error: there it says why it gives up. */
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
