// Why an MCP server can't be used, in words for the person.
import { existsSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";
import { redactMcpError } from "./mcp-redaction.ts";

/** What the codes of common failures mean, since their own words are English and short. */
const REASONS: Record<string, string> = {
  // The library's code for a connection that has ended.
  "-32000": "程序没有应答就退出了",
  ECONNREFUSED: "这个地址没有服务在运行",
  ENOTFOUND: "找不到这个网址，请检查拼写和网络",
  401: "服务器要求登录，或不接受填写的密钥",
  404: "服务器上没有这个路径",
};

/** Commands that most guides take for granted. */
const BROUGHT_BY: Record<string, string> = {
  node: "Node.js（nodejs.org）",
  npm: "Node.js（nodejs.org）",
  npx: "Node.js（nodejs.org）",
  bunx: "Bun（bun.sh）",
  uv: "uv（docs.astral.sh/uv）",
  uvx: "uv（docs.astral.sh/uv）",
  docker: "Docker（docker.com）",
};

export function describeMcpFailure(error: unknown, config: McpServerRuntimeConfig): string {
  const { code, cause } = (error ?? {}) as { code?: string | number; cause?: { code?: string } };
  const reason = REASONS[code ?? cause?.code ?? ""];
  return `${redactMcpError(error, config)}${reason ? `（${reason}）` : ""}`;
}

/** Asked before the start: what a shell says of an unknown command, and in which language, differs from system to system. */
export function assertProgramExists(
  command: string,
  { cwd = ".", env }: Pick<McpServerRuntimeConfig, "cwd" | "env">,
  {
    platform = process.platform,
    path = env?.PATH ?? process.env.PATH ?? "",
    exists = existsSync as (path: string) => boolean,
  } = {},
): void {
  const endings = platform === "win32" ? ["", ".com", ".exe", ".bat", ".cmd"] : [""];
  const isPath = /[/\\]/.test(command);
  const places = isPath ? [resolve(cwd, command)] : path.split(delimiter).map((folder) => join(folder, command));
  if (places.some((place) => endings.some((ending) => exists(place + ending)))) return;
  const source = BROUGHT_BY[command.toLowerCase().replace(/\.(exe|cmd)$/, "")];
  throw new Error(
    source ? `找不到命令“${command}”，请先安装 ${source}` : `找不到命令“${command}”，请检查拼写，或先安装它`,
  );
}
