// The three ways to reach an MCP server: a program started here, Streamable HTTP, and server-sent events.
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { McpTransport } from "@velmora/shared/types/mcp.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { createManagedProxyFetch } from "../models/proxy-fetch.ts";

const DEFAULT_START_LIMIT_S = 30;

/** A server as a run connects to it. Values of a wrong type are left out when the connection is made. */
export interface McpServerRuntimeConfig {
  type: McpTransport;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  url?: string;
  headers?: Record<string, string>;
  /** Seconds until the server must be ready. `timeout` counts in the entries that a person writes. */
  startup_timeout_sec?: number;
  timeout?: number;
  required?: boolean;
  /** Added here, for servers beyond this computer. */
  proxyUrl?: string;
}

export interface OpenTransport {
  transport: Transport;
  /** Ends the connections through the proxy. */
  closeProxy(): Promise<void>;
}

/** Nothing when the entry doesn't say how to reach the server. An address that isn't one throws. */
export function createTransport(name: string, config: McpServerRuntimeConfig): OpenTransport | undefined {
  const { type, command, url } = config;
  if (type === "stdio") {
    if (!command?.trim()) return skip(name, "缺少 command");
    const args = Array.isArray(config.args) ? config.args.filter((item) => typeof item === "string") : [];
    const transport = new StdioClientTransport({ command, args, env: textMembers(config.env), stderr: "ignore" });
    return { transport, closeProxy: async () => {} };
  }
  if (type !== "http" && type !== "sse") return skip(name, `使用暂不支持的类型 ${type}`);
  if (!url?.trim()) return skip(name, "缺少 url");
  const { fetch, close } = createManagedProxyFetch(config.proxyUrl);
  const RemoteTransport = type === "http" ? StreamableHTTPClientTransport : SSEClientTransport;
  const transport = new RemoteTransport(new URL(url), { requestInit: { headers: textMembers(config.headers) }, fetch });
  return { transport, closeProxy: close };
}

function skip(name: string, reason: string): undefined {
  console.warn(`[Pi MCP] MCP 服务器 ${name} ${reason}，已跳过`);
}

function textMembers(record: unknown): Record<string, string> {
  const entries = Object.entries(isRecord(record) ? record : {});
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"));
}

export function startLimitMs({ startup_timeout_sec, timeout }: McpServerRuntimeConfig): number {
  const seconds = typeof startup_timeout_sec === "number" ? startup_timeout_sec : timeout;
  const isUsable = typeof seconds === "number" && Number.isFinite(seconds) && seconds > 0;
  return (isUsable ? seconds : DEFAULT_START_LIMIT_S) * 1000;
}

export function withProxy(config: McpServerRuntimeConfig, proxyUrl: string | undefined): McpServerRuntimeConfig {
  const isRemote = (config.type === "http" || config.type === "sse") && !isLocalMcpUrl(config.url);
  return proxyUrl && isRemote ? { ...config, proxyUrl } : config;
}

export function isLocalMcpUrl(url: unknown): boolean {
  const host = URL.parse(String(url))
    ?.hostname.toLowerCase()
    .replace(/^\[|\]$/g, "");
  if (!host) return false;
  return /^(?:localhost|::1|0\.0\.0\.0|127\..*|.*\.localhost|.*\.local)$/.test(host);
}
