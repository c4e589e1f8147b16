// Reads the state of a context compaction out of a run's system messages, and says which of them a transcript keeps.
import type { SDKSystemMessage } from "../types/agent-message.ts";

export type CompactStatus = "success" | "compacting" | "failed" | "noop";

export function getSDKCompactStatus(message: SDKSystemMessage): CompactStatus | undefined {
  switch (message.subtype) {
    case "compact_boundary":
      return "success";
    case "compacting":
      return "compacting";
    case "status": {
      const result = message.compact_result;
      if (result === "success" || result === "failed" || result === "noop") return result;
      if (message.status === "compacting") return "compacting";
      return message.compact_error?.trim() ? "failed" : undefined;
    }
    default:
      return undefined;
  }
}

/** Whether the message is just a sentence for the person. */
export function isPlainNotice({ subtype }: SDKSystemMessage): boolean {
  return subtype === "server_unavailable" || subtype === "text_refused";
}

export function isPersistableSDKSystemMessage(message: SDKSystemMessage): boolean {
  const isNotice = message.subtype === "permission_denied" || isPlainNotice(message);
  return isNotice || getSDKCompactStatus(message) !== undefined;
}
