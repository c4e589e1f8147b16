// Rules about the entries of MCP servers, and about the texts in which people write them.
import { MCP_PRESETS } from "@velmora/shared/config/mcp-presets.ts";
import { HIDDEN_MCP_SERVER_NAME, RESERVED_BUILTIN_KEYS } from "@velmora/shared/config/reserved-mcp-names.ts";
import type { McpServerEntry, McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";
import { redactSecrets } from "@velmora/shared/utils/secrets.ts";
import { isSameData } from "../../drafts/use-draft.ts";
import { meetStored } from "../../rules/draft-meeting.ts";

export interface McpTestResult extends McpServerTestResult {
  timestamp?: number;
}

/** An entry of a workspace's file, with what only the pages keep in it. */
export interface StoredMcpEntry extends McpServerEntry {
  isBuiltin?: boolean;
  lastTestResult?: McpTestResult;
}

export interface NamedMcpEntry {
  name: string;
  entry: StoredMcpEntry;
}

export type McpSet = Record<string, StoredMcpEntry>;

export const RESERVED_NAME_REFUSAL = "请使用与Velmora内置服务不同的 MCP 名称";

export function isReservedMcpName(name: string): boolean {
  return name === HIDDEN_MCP_SERVER_NAME || RESERVED_BUILTIN_KEYS.has(name);
}

/** The servers that people get to see, in their stored order. */
export function listMcpServers(servers: McpSet): NamedMcpEntry[] {
  return Object.entries(servers)
    .filter(([name]) => name !== HIDDEN_MCP_SERVER_NAME)
    .map(([name, entry]) => ({ name, entry }));
}

/** The type of a specialist's record is looser than what the core stores, hence the cast. */
export const serversOf = (agent?: AgentPersona): McpSet => (agent?.mcpServers ?? {}) as unknown as McpSet;

/** Looks at own members only, for the sake of a server that is called "constructor". */
export function findMcpEntry(servers: McpSet, name: string): StoredMcpEntry | undefined {
  return Object.hasOwn(servers, name) ? servers[name] : undefined;
}

/** Without an entry, the server is removed. */
export function withMcpEntry(servers: McpSet, name: string, entry: StoredMcpEntry | undefined): McpSet {
  if (entry) return { ...servers, [name]: entry };
  return Object.fromEntries(Object.entries(servers).filter(([other]) => other !== name));
}

type Member = keyof StoredMcpEntry;
const SWITCHES: Member[] = ["type", "enabled", "isBuiltin", "lastTestResult"];
const CONNECTION: Member[] = ["command", "args", "env", "timeout", "url", "headers"];
const OWN_MEMBERS: ReadonlySet<string> = new Set([...SWITCHES, ...CONNECTION]);

/** The members that no form knows, since another program has written them. They are kept. */
export function foreignMembers(entry: object = {}): Record<string, unknown> {
  return Object.fromEntries(Object.entries(entry).filter(([key]) => !OWN_MEMBERS.has(key)));
}

/** Puts what was typed into the entry as it is stored now. Undefined if somebody else has changed the same members. */
export function mergeMcpEntry(
  read: StoredMcpEntry,
  typed: StoredMcpEntry,
  now: StoredMcpEntry,
): StoredMcpEntry | undefined {
  const merged: Record<string, unknown> = { ...now };
  for (const key of Object.keys({ ...read, ...typed }) as Member[]) {
    const outcome = meetStored({ read: read[key], now: now[key], typed: typed[key] }, isSameData);
    if (outcome === "ask" && key !== "lastTestResult") return undefined;
    if (outcome === "write" || outcome === "ask") merged[key] = typed[key];
    if (merged[key] === undefined) delete merged[key];
  }
  return merged as unknown as StoredMcpEntry;
}

/** Only what says how to reach the server, and nothing that is empty. */
export function copyMcpServerEntry(entry: McpServerEntry): McpServerEntry {
  const { type, command, args, env, url, headers, timeout, enabled } = entry;
  return {
    type,
    ...(command && { command }),
    ...(hasMembers(args) && { args: structuredClone(args) }),
    ...(hasMembers(env) && { env: { ...env } }),
    ...(url && { url }),
    ...(hasMembers(headers) && { headers: { ...headers } }),
    ...(timeout ? { timeout } : {}),
    enabled: enabled === true,
  };
}

export function hasMembers(value: object | undefined): boolean {
  return Object.keys(value ?? {}).length > 0;
}

export function describeMcpEntry({ type, command, args, url }: McpServerEntry): string {
  return type === "stdio" ? `命令 · ${[command, args].flat().filter(Boolean).join(" ")}` : `网址 · ${url ?? ""}`;
}

/** What the server can do, as far as that is known. Else how it is reached. */
export function describeAbilities(name: string, entry: StoredMcpEntry): string {
  const { success, message = "" } = entry.lastTestResult ?? {};
  const tools = success && /\d+ 个工具：.+/.exec(String(message))?.[0];
  const preset = MCP_PRESETS.find(({ id }) => id === name);
  return tools || preset?.description || redactSecrets(describeMcpEntry(entry), "••••••");
}

export function uniqueMcpName(name: string, taken: readonly string[]): string {
  let candidate = name;
  for (let number = 2; taken.includes(candidate); number++) candidate = `${name}-${number}`;
  return candidate;
}

export const isWebAddress = (url = ""): boolean => /^https?:\/\//.test(url);

type Separator = "=" | ":";

/** People with a Chinese keyboard also type the wide signs. */
const SEPARATORS = { "=": /[=＝]/, ":": /[:：]/ };
const FORMS = { "=": "KEY=VALUE", ":": "Key: Value" };

/** Throws the sentence that names a line which can't be read. */
export function parseKeyValueLines(text: string, separator: Separator): Record<string, string> {
  const lines = text.split("\n").filter((line) => line.trim());
  const pairs = lines.map((line) => {
    const place = line.search(SEPARATORS[separator]);
    const key = line.slice(0, Math.max(place, 0)).trim();
    if (!key) throw new Error(`“${line.trim()}”这一行看不懂，请写成 ${FORMS[separator]}`);
    return [key, line.slice(place + 1).trim()];
  });
  return Object.fromEntries(pairs);
}

export function formatKeyValueLines(pairs: Record<string, string> | undefined, separator: Separator): string {
  const joint = separator === ":" ? ": " : separator;
  return Object.entries(pairs ?? {})
    .map(([key, value]) => key + joint + value)
    .join("\n");
}
