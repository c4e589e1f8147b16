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

export function isPersistableSDKSystemMessage(message: SDKSystemMessage): boolean {
  const isNotice = message.subtype === "permission_denied" || message.subtype === "server_unavailable";
  return isNotice || getSDKCompactStatus(message) !== undefined;
}
