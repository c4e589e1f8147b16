// Deletes chats. A reply that is being written ends first, or it would create the chat's file again.
import { listConversations } from "./conversation-index.ts";
import { deleteConversation } from "./conversation-messages.ts";
import { stopGeneration } from "./running-replies.ts";

export async function removeChat(id: string): Promise<void> {
  await stopGeneration(id);
  deleteConversation(id);
}

/** Only their work leads to them. */
export async function removeChatsBeside(sessionId: string): Promise<void> {
  const chats = listConversations().filter((chat) => chat.sessionId === sessionId);
  await Promise.all(chats.map(({ id }) => removeChat(id)));
}
