// The sentence of a refused request, as a person should read it.

const REMOTE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;

/** The core's own text, without the technical beginning that the bridge puts before it. */
export function getIpcErrorMessage(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message : "";
  return message.replace(REMOTE_PREFIX, "").trim() || fallback;
}
