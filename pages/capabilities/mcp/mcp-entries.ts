// Functions for the configuration entries of MCP servers, and for the texts in which they are edited.
import { HIDDEN_MCP_SERVER_NAME, RESERVED_BUILTIN_KEYS } from "@velmora/shared/config/reserved-mcp-names.ts";
import type { McpServerEntry, McpServerTestResult } from "@velmora/shared/types/mcp.ts";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";
import { isSameData, mergeMembers } from "../../rules/draft-meeting.ts";

export interface McpTestResult extends McpServerTestResult {
  timestamp?: number;
}

/** An entry in the configuration file of a workspace, with the members that only the pages use. */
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

/** Returns the servers that are shown to people, in their stored order. */
export function listMcpServers(servers: McpSet): NamedMcpEntry[] {
  return Object.entries(servers)
    .filter(([name]) => name !== HIDDEN_MCP_SERVER_NAME)
    .map(([name, entry]) => ({ name, entry }));
}

/** The type of a specialist's record is looser than what the core stores, hence the cast. */
export const serversOf = (agent?: AgentPersona): McpSet => (agent?.mcpServers ?? {}) as unknown as McpSet;

/** Only checks own members, so that a server can be named "constructor". */
export function findMcpEntry(servers: McpSet, name: string): StoredMcpEntry | undefined {
  return Object.hasOwn(servers, name) ? servers[name] : undefined;
}

/** If `entry` is undefined, the server is removed. */
export function withMcpEntry(servers: McpSet, name: string, entry: StoredMcpEntry | undefined): McpSet {
  if (entry) return { ...servers, [name]: entry };
  return Object.fromEntries(Object.entries(servers).filter(([other]) => other !== name));
}

type Member = keyof StoredMcpEntry;
const SWITCHES: Member[] = ["type", "enabled", "isBuiltin", "lastTestResult"];
const CONNECTION: Member[] = ["command", "args", "env", "timeout", "url", "headers"];
const OWN_MEMBERS: ReadonlySet<string> = new Set([...SWITCHES, ...CONNECTION]);

/** Returns the members that no form edits because another program has written them. They are kept when saving. */
export function foreignMembers(entry: object = {}): Record<string, unknown> {
  return Object.fromEntries(Object.entries(entry).filter(([key]) => !OWN_MEMBERS.has(key)));
}

/** The members may be in another order after another program has written the file. */
export function isSameMcpEntry(one: StoredMcpEntry, other: StoredMcpEntry): boolean {
  return changedMembers(one, other).length === 0;
}

function changedMembers(one: StoredMcpEntry, other: StoredMcpEntry): Member[] {
  return (Object.keys({ ...one, ...other }) as Member[]).filter((key) => !isSameData(one[key], other[key]));
}

export interface McpEntryNews {
  before: StoredMcpEntry;
  now: StoredMcpEntry;
}

/** The entry with what others have changed. */
export function followMcpEntry(entry: StoredMcpEntry, { before, now }: McpEntryNews): StoredMcpEntry {
  return { ...entry, ...Object.fromEntries(changedMembers(before, now).map((key) => [key, now[key]])) };
}

export const mergeMcpEntry = mergeMembers<StoredMcpEntry>((member) => member !== "lastTestResult");

/** Copies only the members that describe the connection, without empty values. */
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

export function uniqueMcpName(name: string, taken: readonly string[]): string {
  let candidate = name;
  for (let number = 2; taken.includes(candidate); number++) candidate = `${name}-${number}`;
  return candidate;
}

export const isWebAddress = (url = ""): boolean => /^https?:\/\//.test(url);

type Separator = "=" | ":";

/** Chinese keyboards also produce the full-width characters. */
const SEPARATORS = { "=": /[=＝]/, ":": /[:：]/ };
const FORMS = { "=": "KEY=VALUE", ":": "Key: Value" };

/** Throws an error that names the first line that can't be read. */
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
