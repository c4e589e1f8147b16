// How a run reaches an MCP server.
import type { McpTransport } from "@velmora/shared/types/mcp.ts";

const DEFAULT_START_LIMIT_S = 30;

/** A server as a run connects to it. Values of a wrong type are left out when the connection is made. */
export interface McpServerRuntimeConfig {
  type: McpTransport;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  /** Where a program starts: the project's folder. */
  cwd?: string;
  url?: string;
  headers?: Record<string, string>;
  /** Seconds until the server must be ready. `timeout` counts in the entries that a person writes. */
  startup_timeout_sec?: number;
  timeout?: number;
  required?: boolean;
  /** Added here, for servers beyond this computer. */
  proxyUrl?: string;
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

// Who may hold servers open. The blank at the end keeps one name from being the beginning of another.

/** What a run holds stays open until it ends, whatever becomes of the entries. */
export const runHolder = (sessionId: string) => `run ${sessionId} `;
/** Without a project, all runs of the specialist are meant. */
export const specialistHolder = (id: string, workspaceSlug = "") => `specialist ${id} ${workspaceSlug}`;
export const projectHolder = (workspaceSlug: string) => `project ${workspaceSlug} `;
