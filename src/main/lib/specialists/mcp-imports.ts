// The MCP servers that an agent gives to a specialist. The agent can choose from those of the person's workspaces, but
// never sees their secrets: the confirmed servers are kept here until the write, and the tool's arguments only contain
// a key.
import { randomUUID } from "node:crypto";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import { toSpecialistMcpName } from "@velmora/shared/utils/capabilities/specialist-mcp-name.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isGiven } from "../approvals/write-preview.ts";
import { commandWithoutArguments, originOf } from "../workspaces/server-names.ts";
import { getAgentWorkspaceBySlug } from "../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig, normalizeWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";

type Servers = Record<string, McpServerEntry>;
type ToolArguments = Record<string, unknown>;

export const NON_IMPORTABLE_MCP: readonly string[] = ["zodev-arere"];
const RESOLVED_MCP_KEY = "__resolved_mcp";
const MAX_SERVERS = 30;

// --- Between the confirmation and the write --------------------------------------------------------------------------

const pinned = new Map<unknown, { sessionId: string; servers: Servers }>();

/**
 * Adds a key for the present state of the servers, so that exactly the confirmed ones are written even if "mcp.json"
 * changes.
 */
export function pinSpecialistMcp(input: ToolArguments, sessionId: string): ToolArguments {
  const { [RESOLVED_MCP_KEY]: _, ...args } = input;
  const servers = pickMcpServers(args);
  if (!servers || (args.import_mcp as unknown[]).length === 0) return args;
  const key = randomUUID();
  pinned.set(key, { sessionId, servers });
  return { ...args, [RESOLVED_MCP_KEY]: key };
}

/** The servers that the arguments name. Undefined if the call doesn't change servers. */
export function pickMcpServers(args: ToolArguments): Servers | undefined {
  if (RESOLVED_MCP_KEY in args) {
    const confirmed = pinned.get(args[RESOLVED_MCP_KEY]);
    if (!confirmed) throw new Error("确认过的 MCP 配置已失效，请重新发起");
    return confirmed.servers;
  }
  if (!isGiven(args.import_mcp)) return undefined;
  if (!Array.isArray(args.import_mcp)) throw new Error("import_mcp 每项都需要 workspace 和 name");
  return resolveImportedMcpServers(args.import_mcp);
}

export function dropPinnedMcp(args: ToolArguments): void {
  pinned.delete(args[RESOLVED_MCP_KEY]);
}

/** Called at the end of a run, for calls that were confirmed but not made. */
export function dropPinnedMcpOfSession(sessionId: string): void {
  for (const [key, entry] of pinned) if (entry.sessionId === sessionId) pinned.delete(key);
}

// --- Copying ---------------------------------------------------------------------------------------------------------

function resolveImportedMcpServers(references: readonly unknown[]): Servers {
  if (references.length > MAX_SERVERS) throw new Error(`一位专员最多配 ${MAX_SERVERS} 个 MCP`);
  const configured = new Map<string, Servers>();
  const seen = new Set<string>();
  const copies = new Map<string, McpServerEntry>();
  for (const { workspace, name } of references.map(readReference)) {
    if (!getAgentWorkspaceBySlug(workspace)) {
      throw new Error(`找不到工作区: ${workspace}。先调用 list_specialist_options 查看可选工作区`);
    }
    if (NON_IMPORTABLE_MCP.includes(name)) throw new Error(`MCP「${name}」是内置服务，不能复制给专员`);
    const pair = `${workspace}/${name}`;
    if (seen.has(pair)) throw new Error(`import_mcp 里重复选择了 ${pair}`);
    seen.add(pair);

    const servers = configured.get(workspace) ?? getWorkspaceMcpConfig(workspace).servers;
    configured.set(workspace, servers);
    if (!Object.hasOwn(servers, name)) {
      throw new Error(`工作区 ${workspace} 里没有名为「${name}」的 MCP。先调用 list_specialist_options 查看可选项`);
    }
    copies.set(freeName(toSpecialistMcpName(name), copies), cleanMcpEntry(servers[name]!));
  }
  return normalizeWorkspaceMcpConfig({ servers: Object.fromEntries(copies) }).servers;
}

function readReference(reference: unknown): { workspace: string; name: string } {
  const field = (key: string) =>
    isRecord(reference) && typeof reference[key] === "string" ? reference[key].trim() : "";
  const [workspace, name] = [field("workspace"), field("name")];
  if (!workspace || !name) throw new Error("import_mcp 每项都需要 workspace 和 name");
  return { workspace, name };
}

function freeName(name: string, taken: ReadonlyMap<string, unknown>): string {
  let candidate = name;
  for (let number = 2; taken.has(candidate); number++) candidate = `${name}-${number}`;
  return candidate;
}

function cleanMcpEntry({ type, command, args, env, url, headers, timeout, enabled }: McpServerEntry): McpServerEntry {
  return {
    type,
    ...(command && { command }),
    ...(args?.length && { args }),
    ...(namesOf(env) && { env }),
    ...(url && { url }),
    ...(namesOf(headers) && { headers }),
    ...(timeout && { timeout }),
    enabled: enabled !== false,
  };
}

// --- Showing ---------------------------------------------------------------------------------------------------------

export interface McpSummary {
  type: string;
  command?: string;
  url?: string;
  env_keys?: string[];
  header_keys?: string[];
}

/** For the person, who must know which command will be run. */
export function describeMcpForConfirmation(entry: McpServerEntry): McpSummary {
  const command = [entry.command, ...(entry.args ?? [])].filter(Boolean).join(" ");
  return summarize(entry, command, redactUrl(entry.url ?? ""));
}

/** For the model. Leaves out a command's arguments and an address's path, since both often contain keys. */
export function describeMcpForAgent(entry: McpServerEntry): McpSummary {
  return summarize(entry, commandWithoutArguments(entry.command ?? ""), originOf(entry.url ?? ""));
}

export function describeServers(servers: Readonly<Servers>, describe: (entry: McpServerEntry) => McpSummary) {
  return Object.fromEntries(Object.entries(servers).map(([name, entry]) => [name, describe(entry)]));
}

/** Removes user name, password, query and fragment. */
function redactUrl(address: string): string {
  const url = URL.parse(address);
  return url ? `${url.origin}${url.pathname}${url.search && "?…"}` : originOf(address);
}

function summarize({ type, env, headers }: McpServerEntry, command: string, url: string): McpSummary {
  return {
    type,
    ...(type === "stdio" ? { command } : { url }),
    ...(namesOf(env) && { env_keys: namesOf(env) }),
    ...(namesOf(headers) && { header_keys: namesOf(headers) }),
  };
}

/** Undefined if there are none. */
function namesOf(values: object | undefined): string[] | undefined {
  const names = Object.keys(values ?? {});
  return names.length > 0 ? names : undefined;
}
