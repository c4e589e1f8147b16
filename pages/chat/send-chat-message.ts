// Sends a chat message with the settings of its conversation, and stops replies. The reply itself is received as
// events.
import type { AttachmentRecord, ConversationMessage } from "@velmora/shared/types/chat.ts";
import type { Store } from "jotai/vanilla";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { bumpMapKey, removeMapKey, setMapKey } from "../state/collections.ts";
import { quotedSelectionAtom } from "../state/composer.ts";
import { userProfileAtom } from "../state/sessions.ts";
import {
  busyConversationIdsAtom,
  chatReloadCounterAtom,
  chatStreamErrorsAtom,
  chatStreamsAtom,
  enabledChatToolIdsAtom,
  newChatStream,
  streamingConversationIdsAtom,
  systemPromptsAtom,
  updateChatStreamAtom,
} from "./cells.ts";
import { type NewChatFile, storeChatFiles } from "./chat-files.ts";
import { readDividers } from "./conversation-records.ts";
import { readConversationSettings } from "./conversation-settings.ts";
import { quotedMessagesAtom, quoteWithItsMessage } from "./quoted-message.ts";
import { buildChatSystemMessage } from "./system-message.ts";

export interface OutgoingChatMessage {
  text: string;
  /** Attachments that are already stored with an earlier message. */
  keptAttachments?: AttachmentRecord[];
  newFiles?: NewChatFile[] | Promise<NewChatFile[]>;
  replaceFromMessageId?: string;
  /** Called with the message when it is sent. It has a provisional id. */
  onSent(message: ConversationMessage): void;
}

export function canSendInChat(store: Store, id: string): boolean {
  return readConversationSettings(store.get, id).model !== null && !store.get(busyConversationIdsAtom).has(id);
}

/** Call `canSendInChat` first. Resolves after the reply has ended, to false if the core hasn't stored the message. */
export async function sendChatMessage(store: Store, id: string, outgoing: OutgoingChatMessage): Promise<boolean> {
  const { text, keptAttachments = [], newFiles = [], replaceFromMessageId } = outgoing;
  const { model, contextLength, thinking, promptId } = readConversationSettings(store.get, id);
  if (!model) return false;
  const quote = store.get(quotedSelectionAtom).get(id);
  store.set(quotedSelectionAtom, (quotes) => removeMapKey(quotes, id));
  store.set(chatStreamErrorsAtom, (errors) => removeMapKey(errors, id));
  const stream = { ...newChatStream(), streaming: true, model: model.modelId };
  store.set(chatStreamsAtom, (streams) => setMapKey(streams, id, stream));

  const added = await storeChatFiles(id, await newFiles);
  const all = [...keptAttachments, ...added];
  const attachments = all.length > 0 ? all : undefined;
  const userMessage = quote ? quoteWithItsMessage(quote, store.get(quotedMessagesAtom).get(id)) + text : text;
  const createdAt = Date.now();
  outgoing.onSent({ id: `temp-${createdAt}`, role: "user", content: userMessage, createdAt, attachments });
  const toolIds = store.get(enabledChatToolIdsAtom);
  const replied = pageBridge.sendMessage({
    conversationId: id,
    userMessage,
    attachments,
    replaceFromMessageId,
    ...model,
    contextLength,
    contextDividers: readDividers(store, id),
    thinkingEnabled: thinking || undefined,
    systemMessage: buildChatSystemMessage(promptId, store.get(systemPromptsAtom), store.get(userProfileAtom).userName),
    enabledToolIds: toolIds.length > 0 ? toolIds : undefined,
  });
  // If the person stopped the reply while the files were being stored, the core hadn't started it yet, so it is stopped
  // now.
  if (store.get(chatStreamsAtom).get(id)?.stopping) askToStop(id);
  await replied.catch((error) => failSend(store, id, error));

  if (await hasMessageSince(id, createdAt)) return true;
  for (const { localPath } of added) pageBridge.deleteAttachment(localPath).catch(console.warn);
  if (quote) store.set(quotedSelectionAtom, (quotes) => setMapKey(quotes, id, quotes.get(id) ?? quote));
  return false;
}

function failSend(store: Store, id: string, error: unknown): void {
  console.error("[ChatView] 发送消息失败:", error);
  store.set(chatStreamsAtom, (streams) => removeMapKey(streams, id));
  store.set(chatStreamErrorsAtom, (errors) => setMapKey(errors, id, getIpcErrorMessage(error, "发送失败，请重试")));
  store.set(chatReloadCounterAtom, (counts) => bumpMapKey(counts, id));
}

/** Also returns true if the request fails, because the files of a stored message must not be deleted. */
function hasMessageSince(id: string, time: number): Promise<boolean> {
  return pageBridge.getRecentMessages(id, 1).then(
    ({ messages }) => messages.some(({ createdAt }) => createdAt >= time),
    () => true,
  );
}

/** Stops the reply. The text that was already received is kept. */
export function stopChatReply(store: Store, id: string): void {
  if (!store.get(streamingConversationIdsAtom).has(id)) return;
  store.set(updateChatStreamAtom, id, () => ({ streaming: false, stopping: true }));
  askToStop(id);
}

function askToStop(id: string): void {
  pageBridge.stopGeneration(id).catch((error) => console.error("[ChatView] 停止生成失败:", error));
}
