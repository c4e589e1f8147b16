// How the service speaks of a provider, and passes on what it has said.
import type { Provider } from "./model-offer.ts";

export function hostOf({ baseUrl }: Pick<Provider, "baseUrl">): string {
  return new URL(baseUrl).host;
}

/** Shorter ones are placeholders for local models, such as "ollama", and stand in ordinary words. */
const SHORTEST_SECRET = 8;

export function withoutKey({ apiKey }: Pick<Provider, "apiKey">, text: string): string {
  return apiKey.length >= SHORTEST_SECRET ? text.replaceAll(apiKey, "[REDACTED]") : text;
}

const NO_MONEY =
  /insufficient_quota|exceeded_current_quota|"code":\s*"?1113\b|arrearage|credit balance is too low|insufficient balance|余额不足/i;

/** Some providers say so with the status of a request that came too fast, and then it would be repeated for minutes. */
export function saysNoMoney(status: number, said: string): boolean {
  return status === 402 || ([400, 403, 429].includes(status) && NO_MONEY.test(said));
}

const REFUSED_THOUGHTS =
  /Invalid `signature` in `thinking` block|encrypted content .{0,200}could not be verified|invalid_encrypted_content|thought signature is not valid/i;

/** Thoughts hold only for the account and the conversation that they were made in. */
export function refusesThoughts(said: string): boolean {
  return REFUSED_THOUGHTS.test(said);
}

/** Why a request got no answer, in a word where the system has one. */
export function causeOfFailure(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  const { code, message } = cause as Error & { code?: string };
  return code ?? message;
}
