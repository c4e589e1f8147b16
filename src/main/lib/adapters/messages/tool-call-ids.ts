// A tool call and its result find each other by the call's id: in the next request, in the run's record and on the
// page. Some model services leave it out, or count anew in each reply.
import { randomUUID } from "node:crypto";
import type { AssistantMessage, SessionEntry } from "../../agent-loop/agent-loop.ts";

export interface ToolCallIds {
  /** Gives the tool calls of a reply an id if they have none. The reply may still be unfinished. */
  settle(reply: AssistantMessage): void;
  /** Makes sure that no later reply uses the ids of this one. */
  keep(reply: AssistantMessage): void;
}

export function createToolCallIds(earlier: readonly SessionEntry[]): ToolCallIds {
  const taken = new Set<string>();
  const ids: ToolCallIds = {
    settle(reply) {
      const own = new Set<string>();
      for (const call of callsOf(reply)) {
        if (!call.id || taken.has(call.id) || own.has(call.id)) call.id = `call_${randomUUID().replaceAll("-", "")}`;
        own.add(call.id);
      }
    },
    keep(reply) {
      for (const { id } of callsOf(reply)) taken.add(id);
    },
  };
  for (const entry of earlier)
    if (entry.type === "message" && entry.message.role === "assistant") ids.keep(entry.message);
  return ids;
}

const callsOf = ({ content }: AssistantMessage) => content.filter((block) => block.type === "toolCall");
