// The messages that are loaded in a chat view, and the functions that merge new responses from the core. Rows that are
// already shown are kept, so that they aren't rendered again and don't move.
import type { ConversationMessage } from "@velmora/shared/types/chat.ts";

export interface ShownMessage extends ConversationMessage {
  /** The provisional id with which the row was first rendered. It is kept as the key. */
  rowKey?: string;
}

export interface ShownMessages {
  messages: ShownMessage[];
  /** Whether there are earlier messages that aren't loaded. */
  hasMore: boolean;
}

/** Whether the message was sent, but not yet loaded from the core. */
export const isProvisional = ({ id }: ConversationMessage) => id.startsWith("temp-");

/**
 * `loaded` contains the newest messages. While `isSending`, the provisional message may be missing there, and is kept.
 */
export function joinLoadedMessages(shown: ShownMessages, loaded: ShownMessages, isSending: boolean): ShownMessages {
  const known = new Map(shown.messages.map((message) => [message.id, message]));
  const provisional = shown.messages.findLast(isProvisional);
  const stored =
    provisional && loaded.messages.find(({ role, createdAt }) => role === "user" && createdAt >= provisional.createdAt);
  const latest = loaded.messages.map((message) =>
    message === stored ? { ...message, rowKey: provisional!.id } : (known.get(message.id) ?? message),
  );
  const earlier = loaded.hasMore ? shown.messages.slice(0, Math.max(0, shown.messages.indexOf(latest[0]!))) : [];
  return {
    messages: [...earlier, ...latest, ...(provisional && !stored && isSending ? [provisional] : [])],
    hasMore: earlier.length > 0 ? shown.hasMore : loaded.hasMore,
  };
}

export interface Segment {
  userMessages: ShownMessage[];
  assistantMessages: ShownMessage[];
  /** The message after which the segment ends with a divider. */
  dividerMessageId?: string;
}

export function splitMessagesAtDividers(messages: readonly ShownMessage[], dividers: readonly string[]): Segment[] {
  const segments: Segment[] = [];
  for (const message of messages) {
    if (segments.length === 0 || segments.at(-1)!.dividerMessageId) {
      segments.push({ userMessages: [], assistantMessages: [] });
    }
    const segment = segments.at(-1)!;
    if (message.role === "user") segment.userMessages.push(message);
    if (message.role === "assistant") segment.assistantMessages.push(message);
    if (dividers.includes(message.id)) segment.dividerMessageId = message.id;
  }
  return segments;
}
