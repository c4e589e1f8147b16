// Takes the secrets out of MCP servers that are handed to other people. In doubt it takes too much.
import { PERSONAL_KEY_PREFIX } from "@velmora/shared/config/credential-prefixes.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";

const MCP_STRUCTURAL_KEYS = new Set(["type", "command", "enabled", "timeout", "name", "description", "transport"]);

const SECRET_WORDS = "token|key|secret|passw|auth|credential|cookie|session|bearer";
const SECRET_NAME = new RegExp(SECRET_WORDS, "i");

/** As their issuers publish them: API keys, GitHub, GitLab, Slack, AWS, and our own. */
const KEY_PREFIXES = `[spr]k[-_]|gh[pos]_|github_pat_|glpat-|xox[abprs]-|xapp-|AKIA|${PERSONAL_KEY_PREFIX}`;
const SECRET_VALUE = new RegExp(String.raw`^(?:${KEY_PREFIXES})[\w-]{8,}`);
const KEY_WORD = new RegExp(String.raw`\b(?:${KEY_PREFIXES})[\w-]{8,}[\w.+=-]*`, "g");

const ADDRESS = /\b[a-z][a-z0-9+.-]*:\/\/[^\s"'<>]+/gi;

/** A whole name that has one of the words in it. */
const NAME = String.raw`(?<![\w.-])(?=[\w.-]*(?:${SECRET_WORDS}))[\w.-]+`;
/** Also a quote inside a quoted text. */
const QUOTE = String.raw`\\?["']`;
const QUOTED = String.raw`"(?:\\.|[^"\\])*"|'[^']*'|\\".*?\\"`;
const WORD = String.raw`(?:${QUOTED}|["']?(?:(?:basic|bearer|token)\s+)?[^\s"']+)`;

/** Each keeps its first group, and drops the value behind it. */
const NAMED_VALUES = [
  // A header's value may have several words. Behind a slash stands a host with its port, or an image with its tag.
  String.raw`((?<!/)${NAME}(?:${QUOTE})?[ \t]*[:：][ \t]*)(?!//)(?:${QUOTED}|["']?[^"'\r\n]+)`,
  String.raw`(${NAME}(?:${QUOTE})?(?:[ \t]+=[ \t]*|=))${WORD}`,
  String.raw`((?=-)${NAME}\s+)(?!--)${WORD}`,
  String.raw`(\bBearer\s+)${WORD}`,
].map((pattern) => new RegExp(pattern, "gi"));

export function scrubMcpCredentials(config: { servers?: unknown }): { servers: Record<string, unknown> } {
  const servers = isRecord(config.servers) ? Object.entries(config.servers) : [];
  return { servers: Object.fromEntries(servers.map(([name, entry]) => [name, scrubMcpServer(entry)])) };
}

function scrubMcpServer(entry: unknown): Record<string, unknown> {
  const fields = Object.entries(isRecord(entry) ? entry : {}).map(([key, value]) => [key, scrubField(key, value)]);
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

/** Nothing for a field that is left out. */
function scrubField(key: string, value: unknown): unknown {
  if (key === "env" || key === "headers") {
    return Object.fromEntries(Object.keys(isRecord(value) ? value : {}).map((name) => [name, ""]));
  }
  if (key === "args") return Array.isArray(value) ? scrubMcpArgs(value) : [];
  if (key === "url") return typeof value === "string" ? scrubUrl(value).replace(KEY_WORD, "") : "";
  if (!MCP_STRUCTURAL_KEYS.has(key)) return typeof value === "boolean" || typeof value === "number" ? value : undefined;
  if (typeof value === "string") return scrubText(value);
  // Some programs write the command as a list, or the transport with its address and headers.
  if (Array.isArray(value)) return scrubMcpArgs(value);
  return isRecord(value) ? scrubMcpServer(value) : value;
}

function scrubMcpArgs(args: readonly unknown[]): unknown[] {
  let isValue = false;
  return args.map((arg) => {
    if (typeof arg !== "string") return arg;
    if (isValue) {
      isValue = false;
      return "";
    }
    const option = /^--?[a-z0-9][\w.-]*/i.exec(arg)?.[0];
    const name = option ?? /^[a-z_]\w*(?==)/i.exec(arg)?.[0];
    const isSecret = name !== undefined && SECRET_NAME.test(name);
    if (isSecret && arg.includes("=")) return scrubText(arg.slice(0, arg.indexOf("=") + 1));
    isValue = isSecret || /\bBearer$/i.test(arg);
    return scrubText(arg);
  });
}

function scrubText(text: string): string {
  if (SECRET_VALUE.test(text)) return "";
  const withPlainAddresses = text.replace(ADDRESS, scrubUrl);
  return NAMED_VALUES.reduce((rest, pattern) => rest.replace(pattern, "$1"), withPlainAddresses).replace(KEY_WORD, "");
}

/** Without user, password, query and fragment; empty when it is no address. */
export function scrubUrl(text: string): string {
  const url = URL.parse(text);
  if (!url) return "";
  if (!url.username && !url.password && !url.search && !url.hash) return text;
  return Object.assign(url, { username: "", password: "", search: "", hash: "" }).href;
}
