// Removes secrets from MCP servers that are shared with other people, and finds what the receiver has to fill in. If in
// doubt, too much is removed.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { redactSecrets } from "@velmora/shared/utils/secrets.ts";
import { scrubMcpAddress, scrubMcpArgs, scrubMcpText } from "../tools/mcp-secrets.ts";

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

/** The names of the variables and headers that have no value, and the arguments and addresses with a mark. */
export function listMissingValues(server: Record<string, unknown>): string[] {
  const named = [server.env, server.headers].flatMap((values) => Object.entries(isRecord(values) ? values : {}));
  const texts = [server.command, server.url, ...(Array.isArray(server.args) ? server.args : [])];
  return [
    ...named.filter(([, value]) => value === "").map(([name]) => name),
    ...texts.filter((text) => typeof text === "string" && text.includes(TO_FILL_IN)),
  ] as string[];
}
