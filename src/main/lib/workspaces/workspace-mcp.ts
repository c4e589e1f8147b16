// The MCP servers of a workspace, in "mcp.json". Only the owner can read the file, since entries may contain passwords
// and keys.
import { mkdirSync } from "node:fs";
import { isDeepStrictEqual } from "node:util";
import { RESERVED_BUILTIN_KEYS } from "@velmora/shared/config/reserved-mcp-names.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { WorkspaceMcpConfig } from "@velmora/shared/types/workspace.ts";
import {
  inferMcpTransportType,
  normalizeMcpTransportType,
  readMcpMembers,
} from "@velmora/shared/utils/capabilities/mcp-transport.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import {
  readJsonFileForUpdate,
  readJsonFileOrFail,
  readJsonFileSafe,
  writeJsonFileAtomic,
} from "../storage/safe-file.ts";
import { workspacePath } from "./workspace-paths.ts";

const PRIVATE = 0o600;

type StoredConfig = Partial<WorkspaceMcpConfig>;

/** Never fails, since a run can go on without its servers. */
export function getWorkspaceMcpConfig(workspaceSlug: string): WorkspaceMcpConfig {
  try {
    return read(workspaceSlug, readJsonFileSafe);
  } catch (error) {
    console.error("[Agent 工作区] 读取 MCP 配置失败:", error);
    return { servers: {} };
  }
}

/**
 * For pages, which write back what they have read. Fails if the file can't be read, since it must not seem to be empty.
 */
export function getEditableWorkspaceMcpConfig(workspaceSlug: string): WorkspaceMcpConfig {
  const path = mcpPath(workspaceSlug);
  try {
    return read(workspaceSlug, readJsonFileOrFail);
  } catch (error) {
    throw new Error(`MCP 配置文件已损坏或无法读取，请先修复：${path}`, { cause: error });
  }
}

/** Returns false and writes nothing if the stored data isn't `expected`. */
export function saveWorkspaceMcpConfig(
  workspaceSlug: string,
  config: StoredConfig,
  expected?: WorkspaceMcpConfig,
): boolean {
  if (expected && !isDeepStrictEqual(getEditableWorkspaceMcpConfig(workspaceSlug), expected)) return false;
  change(workspaceSlug, () => config);
  return true;
}

/** Switches one built-in server for this workspace. All else stays. */
export function setWorkspaceBuiltinMcpEnabled(workspaceSlug: string, serverId: string, enabled: boolean): void {
  change(workspaceSlug, (config) => ({
    ...config,
    builtinMcpOverrides: { ...config.builtinMcpOverrides, [serverId]: enabled },
  }));
}

function change(workspaceSlug: string, update: (config: WorkspaceMcpConfig) => StoredConfig): void {
  try {
    // Read even if the whole file is replaced, because this renames a damaged file, and fails if the file can't be
    // read.
    const config = normalizeWorkspaceMcpConfig(update(read(workspaceSlug, readJsonFileForUpdate)));
    mkdirSync(workspacePath(workspaceSlug), { recursive: true });
    writeJsonFileAtomic(mcpPath(workspaceSlug), config, { mode: PRIVATE });
    console.log(`[Agent 工作区] 已保存 MCP 配置: ${workspaceSlug}`);
  } catch (error) {
    console.error("[Agent 工作区] 保存 MCP 配置失败:", error);
    throw new Error("保存 MCP 配置失败", { cause: error });
  }
}

const mcpPath = (workspaceSlug: string) => workspacePath(workspaceSlug, "mcp.json");

function read(workspaceSlug: string, readStore: typeof readJsonFileSafe): WorkspaceMcpConfig {
  return normalizeWorkspaceMcpConfig(
    readStore<StoredConfig>(mcpPath(workspaceSlug), { mode: PRIVATE, accepts: isRecord }) ?? {},
  );
}

/** Also used for the servers of specialists. Unknown members of an entry stay. */
export function normalizeWorkspaceMcpConfig(config: StoredConfig): WorkspaceMcpConfig {
  const servers = Object.entries(config.servers ?? {})
    .filter(([name, entry]) => isRecord(entry) && !isReserved(name))
    .map(([name, entry]) => [name, withTransport(name, entry)] as const);
  const overrides = Object.entries(config.builtinMcpOverrides ?? {}).filter(([, on]) => typeof on === "boolean");
  return {
    servers: Object.fromEntries(servers),
    ...(overrides.length > 0 && { builtinMcpOverrides: Object.fromEntries(overrides) }),
  };
}

function isReserved(name: string): boolean {
  if (!RESERVED_BUILTIN_KEYS.has(name)) return false;
  console.warn(`[Agent 工作区] MCP 服务器 "${name}" 与内置 MCP 保留名冲突，已忽略（内置 MCP 不写入 mcp.json）`);
  return true;
}

/** An unknown kind of server isn't changed, so that the person can correct it. */
function withTransport(name: string, stored: McpServerEntry): McpServerEntry {
  const entry = Array.isArray(stored.command) ? (readMcpMembers(stored) as McpServerEntry) : stored;
  const written: unknown = entry.type;
  const type = normalizeMcpTransportType(written) ?? (written ? entry.type : inferMcpTransportType(entry));
  if (type !== written) console.log(`[Agent 工作区] MCP 服务器 "${name}" 的类型按 ${type} 处理`);
  return { ...entry, type };
}
