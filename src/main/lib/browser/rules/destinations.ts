// Decides where the managed browser goes: whether an input is an address or a search, and which addresses pages may
// open. Local and private hosts are allowed.

/** The search engine, and another one for the case that it doesn't answer. */
export type SearchOrigins = readonly [primary: string, fallback: string];

export const SEARCH_ORIGINS: SearchOrigins = ["https://www.google.com", "https://www.bing.com"];
export const INVALID_DESTINATION = "浏览器地址或搜索内容无效。";

const INTRANET_SUFFIXES = [".local", ".internal", ".intranet", ".corp"];
const SCHEME = /^[a-z][a-z\d+.-]*:/i;
const HOST_AND_PORT = /^[^/?#:\s]+:\d+(?:$|[/?#])/;
/** Such as "site:example.com 报价", or the text of an error. */
const WORDS_WITH_COLON = /^[^/\\\s]+:(?![/\\]).*\s/s;
const OWN_CONTENT = /^(?:blob|data):/i;

export interface BrowserDestination {
  url: string;
  /** For searches and the new-tab page: loaded if the first address doesn't answer in time. */
  fallbackUrl?: string;
}

export function getNewTabUrl([primary]: SearchOrigins = SEARCH_ORIGINS): string {
  return `${primary}/`;
}

// --- Hosts -----------------------------------------------------------------------------------------------------------

export function isLoopbackAddress(hostname: string): boolean {
  const host = bareHost(hostname);
  return host === "localhost" || host.endsWith(".localhost") || host === "::1" || readQuad(host)[0] === 127;
}

export function isLocalNetworkAddress(hostname: string): boolean {
  const host = bareHost(hostname);
  if (isLoopbackAddress(host) || host.endsWith(".local")) return true;
  if (host.includes(":")) return /^(?:f[cd]|fe[89ab])/.test(host);
  const [a, b = 0] = readQuad(host);
  return a === 10 || (a === 169 && b === 254) || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168);
}

export function shouldTrustUnverifiedBrowserCertificate(hostname: string): boolean {
  const host = bareHost(hostname.trim());
  return isLocalNetworkAddress(host) || INTRANET_SUFFIXES.some((suffix) => host.endsWith(suffix));
}

function bareHost(hostname: string): string {
  return hostname.toLowerCase().replace(/^\[|\]$/g, "");
}

function readQuad(host: string): number[] {
  return /^\d{1,3}(?:\.\d{1,3}){3}$/.test(host) ? host.split(".").map(Number) : [];
}

// --- What is typed ---------------------------------------------------------------------------------------------------

export function isLikelyUrl(value: string): boolean {
  if (WORDS_WITH_COLON.test(value) && !HOST_AND_PORT.test(value) && !OWN_CONTENT.test(value)) return false;
  if (value.startsWith("//") || SCHEME.test(value)) return true;
  if (/\s/.test(value)) return false;
  const host = URL.parse(`http://${value}`)?.hostname;
  return host !== undefined && (host.includes(".") || isLocalNetworkAddress(host));
}

export function normalizeBrowserUrl(input: string): string {
  const value = input.trim();
  if (!value) throw new Error("浏览器地址不能为空。");
  if (value.startsWith("//")) return `https:${value}`;
  // Checked first, since "localhost:3000" would otherwise look like a scheme.
  const hasPort = HOST_AND_PORT.test(value);
  if (!hasPort && SCHEME.test(value)) return value;
  const plain = hasPort ? new URL(`http://${value}`) : URL.parse(`http://${value}`);
  const isPlain = plain !== null && plain.port !== "443" && isLocalNetworkAddress(plain.hostname);
  return `${isPlain ? "http" : "https"}://${value}`;
}

export function resolveBrowserDestinationWithFallback(input: string, origins = SEARCH_ORIGINS): BrowserDestination {
  const value = input.trim();
  if (!value) throw new Error("浏览器地址或搜索内容不能为空。");
  const atEngines = (path: string) => ({ url: origins[0] + path, fallbackUrl: origins[1] + path });
  if (value === getNewTabUrl(origins)) return atEngines("/");
  if (isLikelyUrl(value)) return { url: normalizeBrowserUrl(value) };
  return atEngines(`/search?q=${encodeURIComponent(value)}`);
}

export function assertSafeBrowserDestinationWithFallback(input: string, origins = SEARCH_ORIGINS): BrowserDestination {
  return orInvalid(input, INVALID_DESTINATION, () => {
    const { url, fallbackUrl } = resolveBrowserDestinationWithFallback(input, origins);
    return { url: new URL(url).href, ...(fallbackUrl && { fallbackUrl: new URL(fallbackUrl).href }) };
  });
}

export function assertSafeBrowserDestination(input: string): string {
  return assertSafeBrowserDestinationWithFallback(input).url;
}

export function assertSafeBrowserUrl(input: string): string {
  return orInvalid(input, "浏览器地址无效。", () => new URL(normalizeBrowserUrl(input)).href);
}

/** An empty input keeps its own error. */
function orInvalid<Result>(input: string, message: string, parse: () => Result): Result {
  try {
    return parse();
  } catch (error) {
    throw input.trim() ? new Error(message, { cause: error }) : error;
  }
}

// --- What pages ask for ----------------------------------------------------------------------------------------------

export function isTransientBrowserPopupUrl(input: string): boolean {
  const value = input.trim();
  return value === "about:blank" || OWN_CONTENT.test(value);
}

export function isSupportedBrowserPopupUrl(input: string): boolean {
  if (isTransientBrowserPopupUrl(input)) return true;
  try {
    assertSafeBrowserUrl(input);
    return true;
  } catch {
    return false;
  }
}

export function assertSafeBrowserDownloadUrl(input: string): string {
  const value = input.trim();
  if (!value) throw new Error("下载地址为空。");
  return OWN_CONTENT.test(value) ? value : assertSafeBrowserDestination(value);
}
