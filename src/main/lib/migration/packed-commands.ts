// The MCP servers of an archive that start a program. Nothing in a file can prove who has made it, so the person sees
// their commands, and they arrive switched off unless the person knows them.
import type { ImportedCommand } from "@velmora/shared/types/migration.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";

type Server = Record<string, unknown>;

const startsProgram = (server: Server) => Boolean(server.command);

/** The command with its arguments, after the names of its variables, which may also change what it does. */
export function describeCommand({ command, args, env }: Server): string {
  const names = Object.keys(isRecord(env) ? env : {}).map((name) => `${name}=…`);
  return joinWords([names, command, args ?? []].flat()).replace(/\p{Cf}/gu, "");
}

/** One line to read, in which an argument with spaces is still one. */
export function joinWords(words: readonly unknown[]): string {
  return words.map((word) => (/\s/.test(String(word)) ? JSON.stringify(word) : word)).join(" ");
}

export function listCommands(owner: string, servers: unknown): ImportedCommand[] {
  return Object.entries(isRecord(servers) ? servers : {}).flatMap(([server, entry]) =>
    isRecord(entry) && startsProgram(entry) ? [{ owner, server, command: describeCommand(entry) }] : [],
  );
}

/** The same server, switched off if it starts a program and was on. */
export function withoutCommand<Entry extends Server>(server: Entry): Entry {
  return startsProgram(server) && server.enabled !== false ? { ...server, enabled: false } : server;
}
