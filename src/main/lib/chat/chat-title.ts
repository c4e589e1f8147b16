// Names a chat after its first message.
import { isNewChatTitle } from "@velmora/shared/config/session-titles.ts";
import type { ChatSendInput, ChatTitleInput, ConversationMeta } from "@velmora/shared/types/chat.ts";
import { withoutQuotes } from "@velmora/shared/utils/user-message.ts";
import { requestTitle } from "../adapters/models/direct-requests.ts";
import { releaseModelChannelKey, resolveModelChannelKey } from "../models/model-channel-credentials.ts";
import { listModelChannels } from "../models/model-channels.ts";
import { PROVIDERS_WITH_FALLBACK } from "../sessions/title-generation.ts";
import { createFallbackTitle, sanitizeGeneratedTitle, TITLE_PROMPT } from "../sessions/title-text.ts";
import { readConversations, updateConversationMeta } from "./conversation-index.ts";
import { getConversationMessages } from "./conversation-messages.ts";

/** Messages of this length are used as their own title. */
const SHORT_MESSAGE = 4;

const beingNamed = new Set<string>();

/**
 * Called when a reply has ended. Gives the chat a title if it has none of its own yet, unless the reply has failed.
 * Never fails.
 */
export async function nameChat(
  { conversationId, channelId, modelId }: Pick<ChatSendInput, "conversationId" | "channelId" | "modelId">,
  onNamed: (conversation: ConversationMeta) => void,
): Promise<void> {
  const isUnnamed = () => readConversations().some(({ id, title }) => id === conversationId && isNewChatTitle(title));
  if (beingNamed.has(conversationId)) return;
  beingNamed.add(conversationId);
  try {
    if (!isUnnamed()) return;
    const messages = getConversationMessages(conversationId);
    const [userMessage] = messages.flatMap(({ role, content }) => (role === "user" && withoutQuotes(content)) || []);
    if (!userMessage || messages.at(-1)?.error) return;
    const title = await generateTitle({ userMessage, channelId, modelId }, conversationId);
    if (title && isUnnamed()) onNamed(updateConversationMeta(conversationId, { title }));
  } catch (error) {
    console.warn(`[聊天服务] 命名对话失败 (${conversationId}):`, error);
  } finally {
    beingNamed.delete(conversationId);
  }
}

/** `conversationId` names the chat in the account's bills, where it would count as another work otherwise. */
export async function generateTitle(
  { userMessage, channelId, modelId }: ChatTitleInput,
  conversationId?: string,
): Promise<string | null> {
  if (userMessage.trim().length <= SHORT_MESSAGE) return createFallbackTitle(userMessage.trim());
  const channel = listModelChannels().find(({ id }) => id === channelId);
  if (!channel) return null;
  if (channel.provider === "openai-codex") return createFallbackTitle(userMessage);
  let credential: string | undefined;
  try {
    credential = await resolveModelChannelKey(channelId, conversationId);
    const title = sanitizeGeneratedTitle(await requestTitle(channel, credential, modelId, TITLE_PROMPT + userMessage));
    if (title) return title;
  } catch (error) {
    console.warn("[聊天服务] 生成标题失败:", error);
  } finally {
    if (credential !== undefined) await releaseModelChannelKey(credential);
  }
  return PROVIDERS_WITH_FALLBACK.includes(channel.provider) ? createFallbackTitle(userMessage) : null;
}
