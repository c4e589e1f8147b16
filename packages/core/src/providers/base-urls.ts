// From a channel's stored base URL to the address that a request goes to, and to the base URL that the agent loop wants.
// Channels store addresses in many forms (origin, versioned base, full endpoint), and each provider has its own habit.
// An address that can't be parsed is treated as plain text up to its first "?" or "#".

const VERSION_AT_END = /\/v\d+$/;

/** Providers whose Anthropic address always contains a version, even if it has a path of its own. */
const VERSIONED_ANTHROPIC_PROVIDERS = [
  "minimax",
  "xiaomi",
  "xiaomi-token-plan",
  "qwen-anthropic",
  "qwen-token-plan",
  "qianfan-token-plan",
  "zhipu-coding",
  "zhipu-coding-team",
  "ark-coding-plan",
  "deepseek",
  "kimi-api",
  "kimi-coding",
];

export function normalizeBaseUrl(url: string): string {
  return trimSlashes(url.trim());
}

/** Like `normalizeBaseUrl`, but keeps the query and the fragment. */
export function trimTrailingUrlPathSlash(url: string): string {
  const trimmed = url.trim();
  const path = plainPath(trimmed);
  return trimSlashes(path) + trimmed.slice(path.length);
}

export function hasPathSuffix(url: string, suffix: string): boolean {
  return trimSlashes(parse(url)?.pathname ?? plainPath(url.trim())).endsWith(suffix);
}

/** Removes the endpoint with its query and fragment. An address that doesn't end in the endpoint is only normalised. */
export function removePathSuffixForSdkBaseUrl(url: string, suffix: string): string {
  if (!hasPathSuffix(url, suffix)) return normalizeBaseUrl(url);
  const parsed = parse(url);
  if (!parsed) return trimSlashes(plainPath(url.trim())).slice(0, -suffix.length);
  parsed.pathname = trimSlashes(parsed.pathname).slice(0, -suffix.length) || "/";
  parsed.search = "";
  parsed.hash = "";
  return trimTrailingUrlPathSlash(parsed.href);
}

/** Adds the version only where the address has no path of its own. */
export function normalizeAnthropicBaseUrl(url: string): string {
  const base = normalizeBaseUrl(url).replace(/\/messages$/, "");
  if (VERSION_AT_END.test(base)) return base;
  const path = parse(base)?.pathname ?? "/";
  return path === "" || path === "/" ? `${base}/v1` : base;
}

export function normalizeVersionedAnthropicBaseUrl(url: string): string {
  const base = normalizeBaseUrl(url).replace(/\/messages$/, "");
  return VERSION_AT_END.test(base) ? base : `${base}/v1`;
}

export function normalizeAnthropicProviderUrl(url: string, provider: string): string {
  return VERSIONED_ANTHROPIC_PROVIDERS.includes(provider)
    ? normalizeVersionedAnthropicBaseUrl(url)
    : normalizeAnthropicBaseUrl(url);
}

/** The endpoint of the Anthropic protocol. Throws for the Xiaomi providers when the address can't be parsed. */
export function resolveAnthropicMessagesUrl(url: string, provider: string): string {
  if (provider === "anthropic-compatible") return trimTrailingUrlPathSlash(url);
  if (provider === "xiaomi" || provider === "xiaomi-token-plan") {
    return `${new URL(url.trim()).origin}/anthropic/v1/messages`;
  }
  if (hasPathSuffix(url, "/messages")) return trimTrailingUrlPathSlash(url);
  return `${normalizeAnthropicProviderUrl(url, provider)}/messages`;
}

/** Without version and endpoint: the agent loop adds both. */
export function normalizeAnthropicBaseUrlForSdk(url: string): string {
  return normalizeBaseUrl(url)
    .replace(/\/v\d+\/messages$/, "")
    .replace(VERSION_AT_END, "");
}

export function resolveOpenAIChatCompletionsUrl(url: string, provider = "openai"): string {
  if (provider === "custom" || hasPathSuffix(url, "/chat/completions")) return trimTrailingUrlPathSlash(url);
  return `${normalizeBaseUrl(url)}/chat/completions`;
}

export function resolveOpenAIResponsesUrl(url: string): string {
  return hasPathSuffix(url, "/responses") ? trimTrailingUrlPathSlash(url) : `${normalizeBaseUrl(url)}/responses`;
}

export function normalizeOpenAIBaseUrlForSdk(url: string): string {
  const endpoint = ["/chat/completions", "/responses"].find((suffix) => hasPathSuffix(url, suffix));
  return endpoint ? removePathSuffixForSdkBaseUrl(url, endpoint) : normalizeBaseUrl(url);
}

/** Since version 2 of the channel file, compatible channels store their full endpoint. */
export function migrateCompatibleBaseUrl(url: string, provider: string): string {
  if (!url.trim()) return url;
  if (provider === "custom") return resolveOpenAIChatCompletionsUrl(url);
  if (provider !== "anthropic-compatible") return url;
  return hasPathSuffix(url, "/messages")
    ? trimTrailingUrlPathSlash(url)
    : `${normalizeVersionedAnthropicBaseUrl(url)}/messages`;
}

/**
 * The address for every direct request of a channel. An official channel stores the gateway's root, while the endpoint
 * rule of its provider expects the full endpoint.
 */
export function resolveTitleBaseUrl(channel: { provider: string; baseUrl: string; officialCloud?: unknown }): string {
  const { provider, baseUrl, officialCloud } = channel;
  const needsEndpoint = officialCloud && provider === "anthropic-compatible" && !/\/messages\/?$/.test(baseUrl);
  return needsEndpoint ? `${trimSlashes(baseUrl)}/messages` : baseUrl;
}

function parse(url: string): URL | null {
  return URL.parse(url.trim());
}

function plainPath(url: string): string {
  return url.split(/[?#]/, 1)[0]!;
}

function trimSlashes(text: string): string {
  let end = text.length;
  while (text[end - 1] === "/") end--;
  return text.slice(0, end);
}
