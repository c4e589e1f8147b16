// How a run reaches an MCP server.
import type { McpTransport } from "@velmora/shared/types/mcp.ts";

const DEFAULT_START_LIMIT_S = 30;

/** The data with which a run connects to a server. Values of a wrong type are left out when connecting. */
export interface McpServerRuntimeConfig {
  type: McpTransport;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  /** The working folder of the program, which is the workspace's folder. */
  cwd?: string;
  url?: string;
  headers?: Record<string, string>;
  /** How many seconds the server may take to start. People write this as `timeout`. */
  startup_timeout_sec?: number;
  timeout?: number;
  required?: boolean;
  /** Added by the core, for servers elsewhere, and for programs, which may have to be downloaded first. */
  proxyUrl?: string;
}

export function startLimitMs({ startup_timeout_sec, timeout }: McpServerRuntimeConfig): number {
  const seconds = typeof startup_timeout_sec === "number" ? startup_timeout_sec : timeout;
  const isUsable = typeof seconds === "number" && Number.isFinite(seconds) && seconds > 0;
  return (isUsable ? seconds : DEFAULT_START_LIMIT_S) * 1000;
}

/**
 * True for the program with which other servers are reached that want a sign-in. It opens a page in the browser and
 * doesn't answer until the person has signed in there.
 */
export function signsInThroughBrowser({ type, command = "", args }: McpServerRuntimeConfig): boolean {
  return type === "stdio" && [command, ...(args ?? [])].some((part) => /(^|[\\/])mcp-remote(@|$)/.test(String(part)));
}

export function withProxy(config: McpServerRuntimeConfig, proxyUrl: string | undefined): McpServerRuntimeConfig {
  return proxyUrl && !isLocalMcpUrl(config.url) ? { ...config, proxyUrl } : config;
}

export function isLocalMcpUrl(url: unknown): boolean {
  const host = URL.parse(String(url))
    ?.hostname.toLowerCase()
    .replace(/^\[|\]$/g, "");
  if (!host) return false;
  return /^(?:localhost|::1|0\.0\.0\.0|127\..*|.*\.localhost|.*\.local)$/.test(host);
}

// The names of those who need servers. They end with a space, so that no name is the beginning of another one.

/** The servers of a run stay open until it ends, even if their entries are changed. */
export const runHolder = (sessionId: string) => `run ${sessionId} `;
/** Without a workspace, this stands for all runs of the specialist. */
export const specialistHolder = (id: string, workspaceSlug = "") => `specialist ${id} ${workspaceSlug}`;
export const workspaceHolder = (workspaceSlug: string) => `project ${workspaceSlug} `;
