// Which addresses can be opened in a view, and how errors of loading are reported.

const SCHEMES = ["http:", "https:", "data:", "blob:", "velmora-file:"];

/** The browser itself would also open any local file and its own settings. */
export function isLoadableAddress(url: string): boolean {
  const address = URL.parse(url);
  if (!address) return false;
  return SCHEMES.includes(address.protocol) || (address.protocol === "about:" && address.pathname === "blank");
}

/** The protocol only contains the names. */
const ERROR_CODES: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_TIMED_OUT: -7,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_SSL_VERSION_OR_CIPHER_MISMATCH: -113,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_DISALLOWED_URL_SCHEME: -301,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_REDIRECT: -311,
  ERR_UNSAFE_PORT: -312,
  ERR_EMPTY_RESPONSE: -324,
  ERR_INVALID_AUTH_CREDENTIALS: -338,
  ERR_HTTP_RESPONSE_CODE_FAILURE: -379,
};
const OTHER_FAILURE = -2;

export const ABORTED = "net::ERR_ABORTED";

export class LoadError extends Error {
  readonly code: number;
  /** Such as "net::ERR_CONNECTION_REFUSED". */
  readonly description: string;

  constructor(description: string) {
    const code = ERROR_CODES[description.replace("net::", "")] ?? OTHER_FAILURE;
    super(`${description} (${code})`);
    this.code = code;
    this.description = description;
  }
}
