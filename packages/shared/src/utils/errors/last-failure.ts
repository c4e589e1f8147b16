import type { SDKAssistantMessage, SDKMessage } from "../../types/agent-message.ts";
import { isFromPerson } from "../user-message.ts";

/**
 * The error message of a conversation's last run, which goes when the run goes on. The newest message comes first. Steps
 * that were only found after a restart are newer than the error.
 */
export function findLastFailure(messages: Iterable<SDKMessage>): SDKAssistantMessage | undefined {
  for (const message of messages) {
    if (isFromPerson(message)) return undefined;
    if (message.type === "assistant" && message.error) return message;
  }
  return undefined;
}
