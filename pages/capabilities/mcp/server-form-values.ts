// Converts the entry of an MCP server to the texts of its form, and back.
import type { McpTransport } from "@velmora/shared/types/mcp.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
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
import { splitCommandLine } from "./pasted-server.ts";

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

/** The files may have been written by hand, so no member is assumed to have the correct type. */
export function toFormValues(name: string, stored?: StoredMcpEntry | Record<string, unknown>): ServerFormValues {
  const entry = stored as StoredMcpEntry | undefined;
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

export const NEW_SERVER = toFormValues("");

export function isValidServer(values: ServerFormValues, edited?: NamedMcpEntry): boolean {
  const { name, type, command, url } = values;
  if (name.trim() === "" || isReservedMcpName(name.trim())) return false;
  if ((type === "stdio" ? command : url).trim() === "") return false;
  return findLineProblem(values, type === "stdio" ? "env" : "headers", edited) === undefined;
}

const SEPARATORS = { env: "=", headers: ":" } as const;

/** Finds a line that can't be read. A text that wasn't changed is always accepted. */
export function findLineProblem(
  values: ServerFormValues,
  key: keyof typeof SEPARATORS,
  edited?: NamedMcpEntry,
): string | undefined {
  if (values[key] === toFormValues("", edited?.entry)[key]) return undefined;
  try {
    parseKeyValueLines(values[key], SEPARATORS[key]);
    return undefined;
  } catch (refusal) {
    return errorMessage(refusal);
  }
}

/** If the command field contains a whole command line, moves the arguments to their own field. */
export function splitCommand(
  { command, args }: ServerFormValues,
  edited?: NamedMcpEntry,
): Pick<ServerFormValues, "command" | "args"> {
  const isTyped = command !== toFormValues("", edited?.entry).command;
  const [program, ...more] = splitCommandLine(command);
  // If the field for arguments isn't empty, a space is part of the program's name.
  return isTyped && !args.trim() && more.length > 0
    ? { command: program, args: joinArguments(more) }
    : { command, args };
}

/** Whether the test result for one server is also valid for the other. */
export function isSameConnection(one: ServerFormValues, other: ServerFormValues): boolean {
  const target = one.type === "stdio" ? "command" : "url";
  return (["type", target, "args", "env", "headers"] as const).every((key) => one[key] === other[key]);
}

/**
 * A text that wasn't changed keeps the value of the edited entry, because the text can't represent values with several
 * lines.
 */
export function buildMcpServerEntry(values: ServerFormValues, edited?: NamedMcpEntry): StoredMcpEntry {
  const { type, enabled, testResult } = values;
  const start = toFormValues("", edited?.entry);
  const entry: StoredMcpEntry = { ...foreignMembers(edited?.entry), type, enabled };
  const put = <Key extends "args" | "env" | "headers">(key: Key, read: () => StoredMcpEntry[Key]) => {
    const value = values[key] === start[key] ? edited?.entry[key] : read();
    if (hasMembers(value)) entry[key] = value;
  };

  if (edited?.entry.isBuiltin) entry.isBuiltin = true;
  if (testResult) entry.lastTestResult = { ...testResult, timestamp: testResult.timestamp ?? Date.now() };
  if (type === "stdio") {
    const { command, args } = splitCommand(values, edited);
    entry.command = command.trim();
    if (args === values.args) put("args", () => splitArguments(args));
    else entry.args = splitArguments(args);
    put("env", () => parseKeyValueLines(values.env, "="));
    const timeout = Number.parseInt(values.timeout, 10);
    if (timeout > 0) entry.timeout = timeout;
  } else {
    entry.url = values.url.trim();
    put("headers", () => parseKeyValueLines(values.headers, ":"));
  }
  return entry;
}
