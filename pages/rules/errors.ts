// The sentence of a refused request, as a person should read it.
import { isForPerson } from "@velmora/shared/utils/error-message.ts";

const REMOTE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** The core's own sentence, without the technical beginning that the bridge puts before it. */
export function getIpcErrorMessage(error: unknown, fallback: string): string {
  const message = error instanceof Error ? error.message.replace(REMOTE_PREFIX, "").trim() : "";
  return isForPerson(message) ? message : fallback;
}

/** The messages of Node.js for a service that can't be reached, or is too slow. */
const NO_CONNECTION = ["fetch failed", "The operation was aborted due to timeout"];

/** Explains a refusal of the personal service. Only network errors need it: all other texts are written for people. */
export function explainRefusal(text: string): string {
  return NO_CONNECTION.includes(text) ? "暂时无法连接个人服务" : text;
}
