// Explains to people why an MCP server can't be used.
import { existsSync } from "node:fs";
import { delimiter, join, resolve } from "node:path";
import { MCP_PRESETS } from "@velmora/shared/config/mcp-presets.ts";
import { sayWhatBlocks } from "../models/network-failure.ts";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";
import { redactMcpError } from "./mcp-redaction.ts";

const NOT_READY = {
  starting: "它还在启动，连上后从下一条消息起就能用",
  "signed-out": "需要先在浏览器中登录",
  "maybe-signed-out": "它还没有准备好，可能在等你登录",
};

/** A run has begun without the server. */
export class ServerNotReadyError extends Error {
  readonly wantsSignIn: boolean;

  constructor(reason: keyof typeof NOT_READY) {
    super(NOT_READY[reason]);
    this.wantsSignIn = reason !== "starting";
  }
}

/** Texts that say nothing more than the reason, which people can read. */
const EMPTY_WORDS = ["fetch failed", "MCP error -32000: Connection closed"];

const NO_ANSWER = "这个地址没有应答，请检查网络或 VPN";

/** Explanations of common error codes, whose own texts are short and in English. */
const REASONS: Record<string, string> = {
  // A connection that was closed.
  "-32000": "程序没有应答就退出了",
  ECONNREFUSED: "这个地址没有服务在运行",
  ENOTFOUND: "找不到这个网址，请检查拼写和网络",
  EAI_AGAIN: "找不到这个网址，请检查拼写和网络",
  UND_ERR_CONNECT_TIMEOUT: NO_ANSWER,
  ETIMEDOUT: NO_ANSWER,
  EHOSTUNREACH: NO_ANSWER,
  ENETUNREACH: NO_ANSWER,
  401: "服务器要求登录，或不接受填写的密钥",
  404: "服务器上没有这个路径",
};

/** Commands that most guides take for granted, with the program that contains each. */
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
  const blocked = sayWhatBlocks(error);
  if (blocked) return blocked;
  const { code, cause } = (error ?? {}) as { code?: string | number; cause?: { code?: string } };
  const reason = REASONS[code ?? cause?.code ?? ""];
  const advice = code === 401 ? waysToSignIn(config) : "";
  const said = redactMcpError(error, config);
  if (EMPTY_WORDS.includes(said)) return reason ?? `连不上这个地址${cause?.code ? `（${cause.code}）` : ""}`;
  return `${said}${reason ? `（${reason}）` : ""}${advice}`;
}

/** Many servers take no key, but want people to sign in through their browser. Where there is a key, it has expired. */
function waysToSignIn({ url = "", headers = {} }: McpServerRuntimeConfig): string {
  const address = URL.parse(url);
  if (!address || Object.keys(headers).some((name) => /^authorization$/i.test(name))) return "";
  const place = address.origin + address.pathname;
  const preset = MCP_PRESETS.find(({ entry }) => entry.args?.includes(place));
  return preset
    ? `\n它要在浏览器中登录：请改用“发现应用”里的“${preset.name}”。`
    : `\n如果它要在浏览器中登录，请改用“stdio（命令行）”，命令填：npx -y mcp-remote ${place}`;
}

/** Guides contain placeholders such as “你的密钥”, which people sometimes leave in place. */
export function assertHeadersCanBeSent(headers: Record<string, string>): void {
  for (const [name, value] of Object.entries(headers)) {
    try {
      new Headers([[name, value]]);
    } catch {
      throw new Error(`请求头“${name}”里有不能发送的字符，请检查名称和密钥：只能用英文字母、数字和符号`);
    }
  }
}

/**
 * Where the command's program lies. Searched before the start, because shells report an unknown command in different ways
 * and languages, and because Windows would first take a program from the project's folder.
 */
export function findProgram(
  command: string,
  { cwd = ".", env }: Pick<McpServerRuntimeConfig, "cwd" | "env">,
  {
    platform = process.platform,
    path = env?.PATH ?? process.env.PATH ?? "",
    exists = existsSync as (path: string) => boolean,
  } = {},
): string {
  // Beside "npx.cmd" lies an "npx" for other shells.
  const endings = platform === "win32" ? [".com", ".exe", ".bat", ".cmd", ""] : [""];
  const isPath = /[/\\]/.test(command);
  const places = isPath ? [resolve(cwd, command)] : path.split(delimiter).map((folder) => join(folder, command));
  const found = places.flatMap((place) => endings.map((ending) => place + ending)).find(exists);
  if (found) return found;
  const source = BROUGHT_BY[command.toLowerCase().replace(/\.(exe|cmd)$/, "")];
  throw new Error(
    source ? `找不到命令“${command}”，请先安装 ${source}` : `找不到命令“${command}”，请检查拼写，或先安装它`,
  );
}
