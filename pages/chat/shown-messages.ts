// The messages that a chat view has loaded, and how new answers of the core join them. What is on the screen stays as
// it is, so that no row is drawn again or leaves under the reader's eyes.
import type { ConversationMessage } from "@velmora/shared/types/chat.ts";

export interface ShownMessage extends ConversationMessage {
  /** The provisional id under which its row was first drawn. */
  rowKey?: string;
}

export interface ShownMessages {
  messages: ShownMessage[];
  /** Earlier messages are not loaded. */
  hasMore: boolean;
}

/** A message that was sent, and that the page hasn't read back yet. */
export const isProvisional = ({ id }: ConversationMessage) => id.startsWith("temp-");

/** `loaded` holds the newest messages. While `isSending`, it may lack the provisional message, which then stays. */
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
  /** The message behind which the divider stands that closes the segment. */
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
