// The texts about a provider, including its own error texts.
import type { Provider } from "./model-offer.ts";

export function hostOf({ baseUrl }: Pick<Provider, "baseUrl">): string {
  return new URL(baseUrl).host;
}

/** Where the person has entered the provider, with a Chinese word behind it. */
export function placeOf({ place }: Pick<Provider, "place">): string {
  return place ?? "models.json ";
}

/** Shorter keys are placeholders for local models, such as "ollama", which may also occur in normal texts. */
const SHORTEST_SECRET = 8;

export function withoutKey({ apiKey }: Pick<Provider, "apiKey">, text: string): string {
  return apiKey.length >= SHORTEST_SECRET ? text.replaceAll(apiKey, "[REDACTED]") : text;
}

const REFUSED_THOUGHTS =
  /Invalid `signature` in `thinking` block|encrypted content .{0,200}could not be verified|invalid_encrypted_content|thought signature is not valid/i;

/** Thoughts are only valid for the account and the conversation in which they were created. */
export function refusesThoughts(said: string): boolean {
  return REFUSED_THOUGHTS.test(said);
}

/** A short reason why there was no answer, if the system has one. */
export function causeOfFailure(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  const { code, message } = cause as Error & { code?: string };
  return code ?? message;
}
