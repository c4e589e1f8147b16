// Removes secrets from the errors of MCP servers before they are logged, or sent to pages and models. They may quote
// what the person has configured.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { redactKeys } from "@velmora/shared/utils/secrets.ts";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";
import { listMcpSecrets } from "./mcp-secrets.ts";

const MAX_LENGTH = 600;
const HIDDEN = "[已隐藏]";

export function redactMcpError(error: unknown, config: McpServerRuntimeConfig): string {
  return hideMcpSecrets(errorMessage(error), config).slice(0, MAX_LENGTH);
}

/** Must be done before the text is shortened, since a part of a secret would not be found. */
export function hideMcpSecrets(original: string, config: McpServerRuntimeConfig): string {
  const forms = listMcpSecrets(config).flatMap((secret) => [secret, decodeSafely(secret), encodeSafely(secret)]);
  // Begins with the longest, since a secret may be part of another one.
  const secrets = [...new Set(forms)].sort((one, other) => other.length - one.length);
  return redactKeys(secrets.reduce(hideWhole, original), HIDDEN);
}

/** Within a longer word, the same letters are a coincidence. */
function hideWhole(text: string, secret: string): string {
  return text.replaceAll(secret, (found, at: number) => {
    const isPart = /\w/.test(text.charAt(at - 1)) || /\w/.test(text.charAt(at + found.length));
    return isPart ? found : HIDDEN;
  });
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
