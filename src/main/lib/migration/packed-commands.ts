// The MCP servers of an archive. Nothing in a file can prove who has made it, so the person sees what they start or
// connect to, and they arrive switched off unless it is the person's own backup.
import type { ImportedCommand } from "@velmora/shared/types/migration.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isSecretName, redactSecrets } from "@velmora/shared/utils/secrets.ts";

type Server = Record<string, unknown>;

const leadsOut = (server: Server) => Boolean(server.command || server.url);

/** The address, or the command with its arguments, after its variables, which may also change what it does. */
export function describeCommand({ command, args, env, url }: Server): string {
  if (!command) return joinWords([url]).replace(/\p{Cf}/gu, "");
  const variables = Object.entries(isRecord(env) ? env : {}).map(
    ([name, value]) => `${name}=${isSecretName(name) ? "…" : redactSecrets(String(value))}`,
  );
  return joinWords([variables, command, args ?? []].flat()).replace(/\p{Cf}/gu, "");
}

/** One line to read, in which an argument with spaces is still one. */
export function joinWords(words: readonly unknown[]): string {
  return words.map((word) => (/\s/.test(String(word)) ? JSON.stringify(word) : word)).join(" ");
}

export function listCommands(owner: string, servers: unknown): ImportedCommand[] {
  return Object.entries(isRecord(servers) ? servers : {}).flatMap(([server, entry]) =>
    isRecord(entry) && leadsOut(entry) ? [{ owner, server, command: describeCommand(entry) }] : [],
  );
}

export function switchedOff<Entry extends Server>(server: Entry): Entry {
  return leadsOut(server) && server.enabled !== false ? { ...server, enabled: false } : server;
}
