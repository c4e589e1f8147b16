// The order of the messages that wait in the composer's queue.
import type { QueuedMessage } from "../../rules/queued-message.ts";

export function reorderQueuedMessages(
  messages: QueuedMessage[],
  sourceId: string,
  targetId: string,
  placement: "before" | "after",
): QueuedMessage[] {
  const moved = messages.find(({ id }) => id === sourceId);
  const others = messages.filter((message) => message !== moved);
  const target = others.findIndex(({ id }) => id === targetId);
  if (!moved || target < 0) return messages;
  return others.toSpliced(placement === "after" ? target + 1 : target, 0, moved);
}
