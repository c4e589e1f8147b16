// Turns the error of a failed request into a text for people.
import { isForPerson } from "@velmora/shared/utils/error-message.ts";

const REMOTE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;
/** The core ends some messages with the id of what it didn't find. */
const TRAILING_ID = /\s*[:：]\s*[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Returns the core's own message, without the technical prefix that the bridge adds, and without ids. */
export function getIpcErrorMessage(error: unknown, fallback: string): string {
  const message =
    error instanceof Error ? error.message.replace(REMOTE_PREFIX, "").trim().replace(TRAILING_ID, "") : "";
  // Errors that begin with the tag of a component are written for the log.
  return isForPerson(message) && !message.startsWith("[") ? message : fallback;
}

/** The messages of Node.js when a service can't be reached, or doesn't answer in time. */
const NO_CONNECTION = ["fetch failed", "The operation was aborted due to timeout"];

/**
 * Explains an error of the personal service. Only network errors need it: all other messages are written for people.
 */
export function explainRefusal(text: string): string {
  return NO_CONNECTION.includes(text) ? "暂时无法连接个人服务" : text;
}
