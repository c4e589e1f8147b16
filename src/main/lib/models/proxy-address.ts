// Reads proxy addresses in the forms that people write. They often have no scheme, and may contain a user name and a
// password, which must never be shown or logged.

const USABLE_SCHEMES = ["http:", "https:", "socks:", "socks5:"];
const PROXY_SCHEMES = [...USABLE_SCHEMES, "socks4:"];

export const MASK = "***";

export interface ProxyAddress {
  /** The address without user name and password. */
  address: string;
  credentials?: ProxyCredentials;
}

export interface ProxyCredentials {
  username: string;
  password: string;
}

/** Adds the scheme, without which the HTTP client and the URL parser refuse an address like "127.0.0.1:7890". */
export function withProxyScheme(proxyUrl: string): string {
  const trimmed = proxyUrl.trim();
  return /^[a-z][a-z\d+.-]*:\/\//i.test(trimmed) ? trimmed : `http://${trimmed}`;
}

/**
 * As the HTTP client wants it. What `curl` calls "socks5h", this client calls "socks5". It also fails with a password in
 * which "%" stands for itself.
 */
export function forHttpClient(proxyUrl: string): string {
  return withProxyScheme(proxyUrl)
    .replace(/^socks5h:/i, "socks5:")
    .replace(/%(?![\da-f]{2})/gi, "%25");
}

/** For the HTTP client's agents. By themselves, they send a SOCKS proxy "%40" in place of "@". */
export function agentOptionsFor(proxyUrl: string) {
  const uri = forHttpClient(proxyUrl);
  const [username, password] = [new URL(uri).username, new URL(uri).password].map(decodeURIComponent);
  return { uri, username, password };
}

/** Without such a proxy, requests go out directly, while the HTTP client would refuse to be made for it. */
export function isUsableProxy(proxyUrl: string | undefined): proxyUrl is string {
  if (!proxyUrl?.trim()) return false;
  return USABLE_SCHEMES.includes(URL.parse(forHttpClient(proxyUrl))?.protocol ?? "");
}

/**
 * Everything up to the last "@" is user name and password, since a proxy has no path. They may contain any characters.
 */
export function splitProxyAddress(proxyUrl: string): ProxyAddress {
  const [, scheme = "", userInfo, host = ""] = /^([a-z][a-z\d+.-]*:\/\/)?(?:(.*)@)?(.*)$/is.exec(proxyUrl.trim()) ?? [];
  if (userInfo === undefined) return { address: proxyUrl };
  const [username = "", ...password] = userInfo.split(":");
  return { address: scheme + host, credentials: { username, password: password.join(":") } };
}

export function joinProxyAddress(address: string, credentials: ProxyCredentials | undefined): string {
  const url = URL.parse(withProxyScheme(address));
  if (!credentials || !url) return address.trim();
  url.username = credentials.username;
  url.password = credentials.password;
  return url.href;
}

export function isSameProxyHost(one: string, other: string): boolean {
  const [host, otherHost] = [one, other].map((address) => URL.parse(withProxyScheme(address))?.hostname);
  return host !== undefined && host === otherHost;
}

/** For logs: hides user name and password. */
export function redactProxyUrl(proxyUrl: string): string {
  const url = URL.parse(proxyUrl);
  if (!url || !PROXY_SCHEMES.includes(url.protocol)) return "[invalid proxy URL]";
  if (url.username || url.password) {
    url.username = MASK;
    url.password = MASK;
  }
  return url.href;
}
