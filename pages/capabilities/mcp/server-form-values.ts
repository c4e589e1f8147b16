// Converts the entry of an MCP server to the texts of its form, and back.
import type { McpTransport } from "@velmora/shared/types/mcp.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isSameData } from "../../rules/draft-meeting.ts";
import { joinArguments, splitArguments } from "./argument-text.ts";
import {
  followMcpEntry,
  foreignMembers,
  formatKeyValueLines,
  hasMembers,
  isReservedMcpName,
  type McpTestResult,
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
  /** The entry that the texts were made from. A text that wasn't changed keeps its value. Undefined for a new server. */
  entry?: StoredMcpEntry;
  /** What was last typed there that can be read. If a line can't be, only its field isn't saved. */
  readable?: Pick<ServerFormValues, "env" | "headers">;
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
    entry,
  };
}

export const NEW_SERVER = toFormValues("");

export const hasTarget = ({ type, command, url }: ServerFormValues) => (type === "stdio" ? command : url).trim() !== "";

export function isValidServer(values: ServerFormValues): boolean {
  const name = values.name.trim();
  if (name === "" || isReservedMcpName(name) || !hasTarget(values)) return false;
  return findLineProblem(values, values.type === "stdio" ? "env" : "headers") === undefined;
}

const SEPARATORS = { env: "=", headers: ":" } as const;

/** Finds a line that can't be read. A text that wasn't changed is always accepted. */
export function findLineProblem(values: ServerFormValues, key: keyof typeof SEPARATORS): string | undefined {
  if (values[key] === toFormValues("", values.entry)[key]) return undefined;
  try {
    parseKeyValueLines(values[key], SEPARATORS[key]);
    return undefined;
  } catch (refusal) {
    return errorMessage(refusal);
  }
}

/** If the command field contains a whole command line, moves the arguments to their own field. */
export function splitCommand({ command, args, entry }: ServerFormValues): Pick<ServerFormValues, "command" | "args"> {
  const isTyped = command !== toFormValues("", entry).command;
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
 * A text that wasn't changed keeps the value of the entry it was made from, because the text can't represent values with
 * several lines.
 */
export function buildMcpServerEntry(values: ServerFormValues): StoredMcpEntry {
  const { type, enabled, testResult, entry: old } = values;
  const start = toFormValues("", old);
  const entry: StoredMcpEntry = { ...foreignMembers(old), type, enabled };
  const put = <Key extends "args" | "env" | "headers">(key: Key, read: () => StoredMcpEntry[Key]) => {
    const value = values[key] === start[key] ? old?.[key] : read();
    if (hasMembers(value)) entry[key] = value;
  };

  if (old?.isBuiltin) entry.isBuiltin = true;
  if (testResult) entry.lastTestResult = testResult;
  if (type === "stdio") {
    const { command, args } = splitCommand(values);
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

// A form that saves by itself

/** What is saved of the form. */
export const toSavedEntry = (values: ServerFormValues) => buildMcpServerEntry({ ...values, ...values.readable });

export function changeValues(before: ServerFormValues, changes: Partial<ServerFormValues>): ServerFormValues {
  const next = { ...before, ...changes };
  const read = (key: keyof typeof SEPARATORS) =>
    findLineProblem(next, key) ? (before.readable ?? before)[key] : next[key];
  return { ...next, readable: { env: read("env"), headers: read("headers") } };
}

/** Shows what others have changed. All other texts stay as they were typed. */
export function followEntry(values: ServerFormValues, now: StoredMcpEntry): ServerFormValues {
  const next = toFormValues(values.name, now);
  const { type } = next;
  const before = toSavedEntry({ ...values, type });
  const old = toFormValues(values.name, before);
  const news: Partial<ServerFormValues> = Object.fromEntries(
    Object.entries(next).filter(([key, value]) => !isSameData(value, old[key as keyof ServerFormValues])),
  );
  // The field for the command may still hold the whole line.
  const split = "command" in news || "args" in news ? splitCommand(values) : {};
  const entry = followMcpEntry(values.entry ?? now, { before, now });
  return changeValues(values, { ...split, ...news, type, entry });
}
