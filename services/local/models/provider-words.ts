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

/** Why a request got no answer, in a word where the system has one. */
export function causeOfFailure(error: unknown): string {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
  const { code, message } = cause as Error & { code?: string };
  return code ?? message;
}
