// The sentence of a refused request, as a person should read it.
import { isForPerson } from "@velmora/shared/utils/error-message.ts";

const REMOTE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** The core's own sentence, without the technical beginning that the bridge puts before it. */
export function getIpcErrorMessage(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message.replace(REMOTE_PREFIX, "").trim() : "";
  return isForPerson(message) ? message : fallback;
}
