// From the entry of a project's server to the texts of its form, and back.
import type { McpTransport } from "@velmora/shared/types/mcp.ts";
import { joinArguments, splitArguments } from "./argument-text.ts";
import {
  foreignMembers,
  formatKeyValueLines,
  hasMembers,
  isReservedMcpName,
  type McpTestResult,
  type NamedMcpEntry,
  parseKeyValueLines,
  type StoredMcpEntry,
} from "./mcp-entries.ts";

export interface ServerFormValues {
  name: string;
  type: McpTransport;
  enabled: boolean;
  command: string;
  args: string;
  env: string;
  timeout: string;
  url: string;
  headers: string;
  testResult?: McpTestResult;
}

/** Files are also written by hand, so no member is taken to have its type. */
export function toFormValues(name: string, entry?: StoredMcpEntry): ServerFormValues {
  return {
    name,
    type: entry?.type ?? "stdio",
    enabled: Boolean(entry?.enabled),
    command: String(entry?.command ?? ""),
    args: joinArguments([entry?.args ?? []].flat().map(String)),
    env: formatKeyValueLines(entry?.env, "="),
    timeout: String(entry?.timeout ?? ""),
    url: String(entry?.url ?? ""),
    headers: formatKeyValueLines(entry?.headers, ":"),
    testResult: entry?.lastTestResult,
  };
}

export function isValidServer({ name, type, command, url }: ServerFormValues): boolean {
  return name.trim() !== "" && !isReservedMcpName(name.trim()) && (type === "stdio" ? command : url).trim() !== "";
}

/** Whether the result of a test of the one also holds for the other. */
export function isSameConnection(one: ServerFormValues, other: ServerFormValues): boolean {
  const target = one.type === "stdio" ? "command" : "url";
  return (["type", target, "args", "env", "headers"] as const).every((key) => one[key] === other[key]);
}

/**
 * A text that wasn't touched gives the edited entry's own value: the texts can't say that a value has several lines.
 */
export function buildMcpServerEntry(values: ServerFormValues, edited?: NamedMcpEntry): StoredMcpEntry {
  const { type, enabled, testResult } = values;
  const start = toFormValues("", edited?.entry);
  const entry: StoredMcpEntry = { ...foreignMembers(edited?.entry), type, enabled };
  const put = <Key extends "args" | "env" | "headers">(key: Key, typed: StoredMcpEntry[Key]) => {
    const value = values[key] === start[key] ? edited?.entry[key] : typed;
    if (hasMembers(value)) entry[key] = value;
  };

  if (edited?.entry.isBuiltin) entry.isBuiltin = true;
  if (testResult) entry.lastTestResult = { ...testResult, timestamp: testResult.timestamp ?? Date.now() };
  if (type === "stdio") {
    entry.command = values.command.trim();
    put("args", splitArguments(values.args));
    put("env", parseKeyValueLines(values.env, "="));
    const timeout = Number.parseInt(values.timeout, 10);
    if (timeout > 0) entry.timeout = timeout;
  } else {
    entry.url = values.url.trim();
    put("headers", parseKeyValueLines(values.headers, ":"));
  }
  return entry;
}
