// Deletes chats. A reply that is being written ends first, or it would create the chat's file again.
import { forgetMedia, registryPath } from "../media/media-registry.ts";
import { deleteConversation } from "./conversation-messages.ts";
import { stopGeneration } from "./running-replies.ts";

export async function removeChat(id: string): Promise<void> {
  await stopGeneration(id);
  deleteConversation(id);
  forgetMedia(registryPath(id));
}
