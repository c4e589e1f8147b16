// The sentence of a refused request, as a person should read it.

const REMOTE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/**
 * The core's own sentence, without the technical beginning that the bridge puts before it. Some refusals are no sentence, but
 * what the system said in English: that is for the log.
 */
export function getIpcErrorMessage(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message.replace(REMOTE_PREFIX, "").trim() : "";
  return /\p{Script=Han}/u.test(message) ? message : fallback;
}
