// Finds the secrets in the configuration of an MCP server. A share package leaves them out, and the errors of a server
// are shown without them. What looks like a secret stands in `secrets.ts`; here are the places in which one may be.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isPlain, isSecretName, redactSecrets } from "@velmora/shared/utils/secrets.ts";

/** Gets a secret, and returns what stands in its place. */
type TakeOut = (secret: string) => string;

/** Values that no variable has to hide. */
const CHOICE =
  /^(?:true|false|on|off|yes|no|none|debug|info|warn|error|production|development|test|stdio|sse|https?|\d{1,5})$/i;
const ADDRESS = /^([a-z][a-z\d+.-]*:\/\/)(?:([^\s/:@]*)(?::(?!\d+\/)(.*))?@)?([^/?#;]*)([^?#]*)(\?[^#]*)?(#.*)?$/is;
/**
 * As in "user:password@tcp(db:3306)/shop", behind a blank, a quote or "=". Not as in "jdbc:mysql://db". A package or an
 * image has a version there.
 */
const LOGIN =
  /(?<![^\s"'=;,{(])([^\s:/@="'(]{1,80}:)(?!(?:\w+:)*(?:\/\/|@))([^\s"']{1,200})(?=@(?:\w+\(|\/|(?!sha256:)[\w.-]+:\d+(?:\/|(?![\w.]))))/g;
const HOOK = /^(?:web)?hooks?(?:\.|$)/i;
/** The quotes may be escaped, in a text within a text. */
const NAMED_IN_JSON = /(\\?["']([\w.-]+)\\?["']\s*:\s*\\?["'])((?:[^"'\\]|\\[^"'])+)/g;
const PACKAGE = /^(?:@[\w.-]+\/)?[A-Za-z][\w.-]*(?:@[\w.^~-]+|==[\w.]+)?$/;
/** Options before the name of a package, and the programs that begin with one. */
const BEFORE_PACKAGE = /^(?:npx|bunx|pnpx|uvx|pipx|dlx|run|-p|--package|--from|--with|-y|--yes)$/;

/** The arguments without their secrets. Only options, names of packages, addresses and plain words stay. */
export function scrubMcpArgs(args: readonly unknown[], takeOut: TakeOut, command?: string): unknown[] {
  const namesUser = args.some(
    (arg, index) => /^(?:-u|--user)$/.test(String(arg)) && !/^\d/.test(String(args[index + 1])),
  );
  return args.map((arg, index) => {
    if (typeof arg !== "string" || arg === "") return arg;
    const before = index > 0 ? args[index - 1] : command;
    // Beside a user it is the password, and no port or package.
    if (namesUser && before === "-p" && !/^(?:-|[\d.:]+$)/.test(arg)) return takeOut(arg);
    return typeof before === "string" ? scrubAfter(before, arg, takeOut) : scrubWord(arg, takeOut);
  });
}

/** An option says what its value is. */
function scrubAfter(before: string, arg: string, takeOut: TakeOut): string {
  if (arg.startsWith("--")) return scrubWord(arg, takeOut);
  if (/^(?:-e|--env)$/.test(before)) {
    const [, name, value = ""] = /^(\w+=)(.*)$/s.exec(arg) ?? [];
    if (name) return CHOICE.test(value) && !isSecretName(name.slice(0, -1)) ? arg : name + takeOut(value);
  }
  const [, user, password = ""] = /^(?:-u|--user)$/.test(before) ? (/^([^\s:/]+:)(.+)$/s.exec(arg) ?? []) : [];
  // Two numbers are the ids of a user and a group.
  if (user && !/^\d+:\d+$/.test(arg)) return user + takeOut(password);
  // In a text, a value in quotes is a word of its own.
  const isValue = /^(?:--?[a-z][^=]*|\w+=)$/i.test(before) && isSecretName(before.replace(/=$/, ""));
  if (isValue || /\b(?:bearer|basic)$/i.test(before)) return takeOut(arg);
  if (
    BEFORE_PACKAGE.test(before) &&
    PACKAGE.test(arg) &&
    redactSecrets(arg) === arg &&
    !/\d[a-z]+\d[a-z]+\d/i.test(arg)
  )
    return arg;
  return scrubWord(arg, takeOut);
}

const scrubLogins = (text: string, takeOut: TakeOut): string =>
  text.replace(LOGIN, (_all, user: string, password: string) => user + takeOut(password));

function scrubWord(written: string, takeOut: TakeOut): string {
  const word = scrubLogins(written, takeOut);
  // A header, a variable, or an option with its value.
  const [, name, gap = "", value = ""] = /^(-{0,2}[\w.-]+)(=|:\s*(?!\/\/))(.+)$/s.exec(word) ?? [];
  if (name && !/^[a-z]$/i.test(name) && !/^\d/.test(name)) {
    if (isSecretName(name)) return name + gap + takeOut(value.replace(/^(?:bearer|basic|token)\s+/i, ""));
    return name + gap + scrubWord(value, takeOut);
  }
  if (ADDRESS.test(word)) return scrubMcpAddress(word, takeOut);
  if (/[\s;"'{]/.test(word)) return scrubMcpText(word, takeOut);
  // Names and paths have no exclamation mark; passwords often do.
  if (isPlain(word) && !/\w!/.test(word) && redactSecrets(word) === word) return word;
  const option = /^-[a-z](?=.)/i.exec(word)?.[0] ?? "";
  return option + takeOut(word.slice(option.length));
}

/** A command with its arguments, or another text of several words. */
export function scrubMcpText(text: string, takeOut: TakeOut): string {
  const withoutNamed = scrubLogins(text, takeOut).replace(
    NAMED_IN_JSON,
    (all, start: string, name: string, value: string) => (isSecretName(name) ? start + takeOut(value) : all),
  );
  const words = withoutNamed.split(/(\s+|["'{}(),;]+)/);
  const isGap = (at: number) => at % 2 === 1;
  let before = "";
  return words
    .map((word, at) => {
      if (isGap(at) || word === "") return word;
      const scrubbed = scrubAfter(before, word, takeOut);
      before = word;
      return scrubbed;
    })
    .join("");
}

/** User names, hosts and plain parts stay. Whoever knows the path of a webhook can write there. */
export function scrubMcpAddress(address: string, takeOut: TakeOut): string {
  const [, scheme = "", user, password, host = "", path = "", query = "", fragment = ""] = ADDRESS.exec(address) ?? [];
  if (!scheme) return takeOut(address);
  const scrub = (part: string) => (isPlain(part) ? part : takeOut(part));
  let isHook = HOOK.test(host);
  const segments = path.split("/").map((segment) => {
    const isSecret = isHook && !/^[a-z]*\d?$/.test(segment);
    isHook ||= HOOK.test(segment);
    // Some databases have their settings here.
    if (segment.includes("=")) return scrubMcpText(segment, takeOut);
    return isSecret ? takeOut(segment) : scrub(segment);
  });
  const parameters = query.split("&").map((parameter) => {
    const [, name, value = ""] = /^(\??[^=]*=)(.*)$/s.exec(parameter) ?? [];
    if (!name || !value) return scrub(parameter);
    return name + (isSecretName(name.replace(/^\?|=$/g, "")) ? takeOut(value) : scrub(value));
  });
  const person = password === undefined ? scrub(user ?? "") : `${user}:${takeOut(password)}`;
  const login = user === undefined ? "" : `${person}@`;
  return scheme + login + host + segments.join("/") + parameters.join("&") + scrub(fragment);
}

/** All secrets of a server, each as a whole. A choice such as "true" hides nothing, whatever its name. */
export function listMcpSecrets(server: {
  headers?: unknown;
  env?: unknown;
  command?: unknown;
  args?: unknown;
  url?: unknown;
  proxyUrl?: unknown;
}): string[] {
  const secrets: string[] = [];
  const takeOut = (secret: string) => {
    secrets.push(secret);
    return "";
  };
  const { command, args, url, proxyUrl } = server;
  for (const named of [server.headers, server.env]) {
    for (const [name, value] of Object.entries(isRecord(named) ? named : {})) {
      if (typeof value === "string") scrubWord(`${name}=${value}`, takeOut);
    }
  }
  if (Array.isArray(args)) scrubMcpArgs(args, takeOut, typeof command === "string" ? command : undefined);
  for (const address of [url, proxyUrl]) if (typeof address === "string") scrubMcpAddress(address, takeOut);
  return secrets.filter((secret) => secret.length > 2 && !CHOICE.test(secret));
}
