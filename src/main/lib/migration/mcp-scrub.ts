// Removes secrets from MCP servers that are shared with other people. If in doubt, too much is removed.
import { PERSONAL_KEY_PREFIX } from "@velmora/shared/config/credential-prefixes.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";

const MCP_STRUCTURAL_KEYS = new Set(["type", "command", "enabled", "timeout", "name", "description", "transport"]);

const SECRET_WORDS = "token|key|secret|passw|pwd|auth|credential|cookie|session|bearer|(?<![a-z])(?:pat|pass)(?![a-z])";
const SECRET_NAME = new RegExp(SECRET_WORDS, "i");

/** The beginnings of known keys: API keys, signed tokens, GitHub, GitLab, Slack, AWS, and the program's own. */
const KEY_PREFIXES = `[spr]k[-_]|eyJ|gh[pos]_|github_pat_|glpat-|xox[abprs]-|xapp-|AKIA|${PERSONAL_KEY_PREFIX}`;
const SECRET_VALUE = new RegExp(String.raw`^(?:${KEY_PREFIXES})[\w-]{8,}`);
const KEY_WORD = new RegExp(String.raw`\b(?:${KEY_PREFIXES})[\w-]{8,}[\w.+=-]*`, "g");

const ADDRESS = /\b[a-z][a-z0-9+.-]*:\/\/[^\s"'<>]+/gi;

/** A name that contains one of the words. */
const NAME = String.raw`(?<![\w.-])(?=[\w.-]*(?:${SECRET_WORDS}))[\w.-]+`;
/** Also matches an escaped quote inside a quoted text. */
const QUOTE = String.raw`\\?["']`;
const QUOTED = String.raw`"(?:\\.|[^"\\])*"|'[^']*'|\\".*?\\"`;
const WORD = String.raw`(?:${QUOTED}|["']?(?:(?:basic|bearer|token)\s+)?[^\s"']+)`;

/** In each match, the first group stays and the value after it is removed. */
const NAMED_VALUES = [
  // The value of a header may have several words. After a slash, a colon belongs to a host with its port or an image
  // with its tag.
  String.raw`((?<!/)${NAME}(?:${QUOTE})?[ \t]*[:：][ \t]*)(?!//)(?:${QUOTED}|["']?[^"'\r\n]+)`,
  String.raw`(${NAME}(?:${QUOTE})?(?:[ \t]+=[ \t]*|=))${WORD}`,
  String.raw`((?=-)${NAME}\s+)(?!--)${WORD}`,
  String.raw`(\bBearer\s+)${WORD}`,
  String.raw`((?:密码|口令|密钥|令牌|凭证|凭据|授权码)[ \t]*(?:[:：=]|是|为)[ \t]*)(?:${QUOTED}|["']?[^\s"'，。；]+)`,
].map((pattern) => new RegExp(pattern, "gi"));

/**
 * "-p" means a password, unless a port or a package follows. Without a space, it may also be the beginning of a longer
 * option. What begins with two dashes is an option of its own: "-p" and "-u" may have no value.
 */
const NO_PASSWORD = /^(?:[\d.:]+(?:\/\w+)?|@[\w.-]+\/.*)$/;
const SHORT_OPTION = new RegExp(String.raw`(?<!\S)(-p|-u|--user(?=[ =]))([ =]*)(?!--)(${QUOTED}|\S+)`, "g");

/** A part of a path that looks random, and so may be a secret. */
const RANDOM_SEGMENT = /^(?:(?=\D*\d)(?=[\d_]*[a-z])\w{16,}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i;
const HOOK = /^(?:web)?hooks?(?:\.|$)/i;

export function scrubMcpCredentials(config: { servers?: unknown }): { servers: Record<string, unknown> } {
  const servers = isRecord(config.servers) ? Object.entries(config.servers) : [];
  return { servers: Object.fromEntries(servers.map(([name, entry]) => [name, scrubMcpServer(entry)])) };
}

function scrubMcpServer(entry: unknown): Record<string, unknown> {
  const fields = Object.entries(isRecord(entry) ? entry : {}).map(([key, value]) => [key, scrubField(key, value)]);
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

/** Undefined if the field is left out. */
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
  return args.map((arg, index) => {
    if (typeof arg !== "string") return arg;
    const before = args[index - 1];
    if ((before === "-p" || before === "-u" || before === "--user") && !arg.startsWith("--")) {
      return scrubShortOption(before, " ", arg);
    }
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
  const withPlainAddresses = text
    .replace(ADDRESS, scrubUrl)
    .replace(SHORT_OPTION, (_all, option, gap, value) => option + gap + scrubShortOption(option, gap, value));
  return NAMED_VALUES.reduce((rest, pattern) => rest.replace(pattern, "$1"), withPlainAddresses).replace(KEY_WORD, "");
}

/** Returns the part of the value that may stay. */
function scrubShortOption(option: string, gap: string, value: string): string {
  if (option !== "-p") {
    // Two numbers are the ids of a user and a group.
    const staysWhole = value.includes("://") || /^\d+:\d+$/.test(value);
    return scrubText(staysWhole ? value : value.replace(/^([^\s:]+:).*/s, "$1"));
  }
  return NO_PASSWORD.test(value) || (!gap && /^[a-z-]+(?:=.*)?$/.test(value)) ? scrubText(value) : "";
}

/** Removes user, password, query, fragment, and secret parts of the path. Returns "" if the text is no address. */
export function scrubUrl(text: string): string {
  const url = URL.parse(text);
  if (!url) return "";
  const pathname = scrubPath(url);
  if (!url.username && !url.password && !url.search && !url.hash && pathname === url.pathname) return text;
  return Object.assign(url, { username: "", password: "", search: "", hash: "", pathname }).href;
}

/** The path of a webhook is removed, since anybody who knows it can write there. */
function scrubPath({ hostname, pathname }: URL): string {
  let isHook = HOOK.test(hostname);
  const segments = pathname.split("/").map((segment) => {
    if (RANDOM_SEGMENT.test(segment) || (isHook && !/^[a-z]*\d?$/.test(segment))) return "";
    isHook ||= HOOK.test(segment);
    return segment;
  });
  return segments.join("/");
}
