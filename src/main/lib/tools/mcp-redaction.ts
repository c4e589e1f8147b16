// Removes secrets from the errors of MCP servers before they are logged, or sent to pages and models. They may quote
// what the person has configured.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";

const MAX_LENGTH = 600;
const HIDDEN = "[已隐藏]";

const BEARER = /^bearer\s+(.+)$/is;
const OPTION = /^--?[\w.-]+=(.+)$/s;

export function redactMcpError(error: unknown, config: McpServerRuntimeConfig): string {
  return hideMcpSecrets(errorMessage(error), config).slice(0, MAX_LENGTH);
}

/** Must be done before the text is shortened, since a part of a secret would not be found. */
export function hideMcpSecrets(original: string, config: McpServerRuntimeConfig): string {
  let text = original;
  // Begins with the longest, since a secret may be part of another one.
  for (const secret of collectSecrets(config).sort((one, other) => other.length - one.length)) {
    text = text.replaceAll(secret, HIDDEN);
  }
  return text;
}

function collectSecrets({ headers, env, args, url, proxyUrl }: McpServerRuntimeConfig): string[] {
  const values = [...Object.values(headers ?? {}), ...Object.values(env ?? {}), ...(args ?? []), url, proxyUrl].filter(
    (value) => typeof value === "string",
  );
  const parts = values.flatMap((value) => [BEARER.exec(value)?.[1], OPTION.exec(value)?.[1]]);
  const secrets = [...values, ...parts, ...secretsOfAddress(url), ...secretsOfAddress(proxyUrl)].filter(
    (value) => value !== undefined && value !== "",
  ) as string[];
  return [...new Set([...secrets, ...secrets.map(encodeSafely)])];
}

/** The user name, the password and all values of the query, both as written and decoded. */
function secretsOfAddress(address: string | undefined): string[] {
  const url = address ? URL.parse(address) : null;
  if (!url) return [];
  const query = url.search
    .slice(1)
    .split("&")
    .map((pair) => pair.slice(pair.indexOf("=") + 1));
  return [url.username, url.password, ...query].flatMap((value) => [value, decodeSafely(value)]);
}

function decodeSafely(value: string): string {
  try {
    return decodeURIComponent(value.replaceAll("+", " "));
  } catch {
    return value;
  }
}

function encodeSafely(value: string): string {
  try {
    return encodeURIComponent(value);
  } catch {
    return value;
  }
}
