// Error texts of MCP servers go to logs, pages and the model. They may quote what the person has configured as a secret.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";

const MAX_LENGTH = 600;
const HIDDEN = "[已隐藏]";

const BEARER = /^bearer\s+(.+)$/is;
const OPTION = /^--?[\w.-]+=(.+)$/s;

export function redactMcpError(error: unknown, config: McpServerRuntimeConfig): string {
  return hideMcpSecrets(errorMessage(error), config).slice(0, MAX_LENGTH);
}

/** Comes before any cutting: half a secret would no longer be found. */
export function hideMcpSecrets(original: string, config: McpServerRuntimeConfig): string {
  let text = original;
  // The longest first, so that no rest of a longer secret stays.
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

/** User name, password and every value of the query, as written and decoded. */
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
