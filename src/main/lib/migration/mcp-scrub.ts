// Removes secrets from MCP servers that are shared with other people, and finds what the receiver has to fill in. If in
// doubt, too much is removed.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { redactSecrets } from "@velmora/shared/utils/secrets.ts";
import { scrubMcpAddress, scrubMcpArgs, scrubMcpText } from "../tools/mcp-secrets.ts";
import { joinWords } from "./packed-commands.ts";

/** Stands where something was taken out. */
const TO_FILL_IN = "[请填写]";
const takeOut = () => TO_FILL_IN;

const MCP_STRUCTURAL_KEYS = new Set(["type", "command", "enabled", "timeout", "name", "description", "transport"]);

export function scrubMcpCredentials(config: { servers?: unknown }): { servers: Record<string, unknown> } {
  const servers = isRecord(config.servers) ? Object.entries(config.servers) : [];
  return { servers: Object.fromEntries(servers.map(([name, entry]) => [name, scrubMcpServer(entry)])) };
}

export function scrubMcpServer(entry: unknown): Record<string, unknown> {
  const server = isRecord(entry) ? entry : {};
  const fields = Object.entries(server).map(([key, value]) => [key, scrubField(key, value, server)]);
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

/** Undefined if the field is left out. */
function scrubField(key: string, value: unknown, { command }: Record<string, unknown>): unknown {
  if (key === "env" || key === "headers") {
    return Object.fromEntries(Object.keys(isRecord(value) ? value : {}).map((name) => [name, ""]));
  }
  if (key === "args") {
    return Array.isArray(value) ? scrubMcpArgs(value, takeOut, typeof command === "string" ? command : undefined) : [];
  }
  if (key === "url") return typeof value === "string" ? scrubMcpAddress(value, takeOut) : "";
  if (!MCP_STRUCTURAL_KEYS.has(key)) return typeof value === "boolean" || typeof value === "number" ? value : undefined;
  if (typeof value === "string") {
    return key === "command" ? scrubMcpText(value, takeOut) : redactSecrets(value, TO_FILL_IN);
  }
  // Some programs write the command as a list, or the transport with its address and headers.
  if (Array.isArray(value)) return scrubMcpArgs(value, takeOut);
  return isRecord(value) ? scrubMcpServer(value) : value;
}

/** What the receiver of a share package gets to read. */
export function describeSharedServer(server: object): string {
  const { command, args = [], url, env, headers } = scrubMcpServer(server);
  const names = [env, headers].flatMap((values) => Object.keys(isRecord(values) ? values : {}));
  const missing = names.map((name) => `${name}=${TO_FILL_IN}`);
  return joinWords([command ?? [], args, url ?? [], missing].flat());
}

/** What the receiver has to fill in: the names of variables, headers and options, and texts with a mark. */
export function listMissingValues({ env, headers, command, args, url }: Record<string, unknown>): string[] {
  const named = [env, headers].flatMap((values) => Object.entries(isRecord(values) ? values : {}));
  const words = [command, ...(Array.isArray(args) ? args : []), url].filter((word) => typeof word === "string");
  return [
    ...named.filter(([, value]) => value === "").map(([name]) => name),
    ...words.flatMap((word, index) => {
      if (word !== "" && !word.includes(TO_FILL_IN)) return [];
      const option = words[index - 1] ?? "";
      return [word === "" || word === TO_FILL_IN ? `${option} ${TO_FILL_IN}`.trim() : word];
    }),
  ];
}
