// Names a chat after its first message.
import type { ChatTitleInput } from "@velmora/shared/types/chat.ts";
import { requestTitle } from "../adapters/models/direct-requests.ts";
import { releaseChannelRuntimeApiKey, resolveChannelRuntimeApiKey } from "../models/channel-credentials.ts";
import { listChannels } from "../models/channel-manager.ts";
import { PROVIDERS_WITH_FALLBACK } from "../sessions/title-generation.ts";
import { createFallbackTitle, sanitizeGeneratedTitle, TITLE_PROMPT } from "../sessions/title-text.ts";

/** Messages of this length are used as their own title. */
const SHORT_MESSAGE = 4;

export async function generateTitle({ userMessage, channelId, modelId }: ChatTitleInput): Promise<string | null> {
  if (userMessage.trim().length <= SHORT_MESSAGE) return createFallbackTitle(userMessage.trim());
  const channel = listChannels().find(({ id }) => id === channelId);
  if (!channel) return null;
  if (channel.provider === "openai-codex") return createFallbackTitle(userMessage);
  let credential: string | undefined;
  try {
    credential = await resolveChannelRuntimeApiKey(channelId);
    const title = sanitizeGeneratedTitle(await requestTitle(channel, credential, modelId, TITLE_PROMPT + userMessage));
    if (title) return title;
  } catch (error) {
    console.warn("[聊天服务] 生成标题失败:", error);
  } finally {
    if (credential !== undefined) await releaseChannelRuntimeApiKey(credential);
  }
  return PROVIDERS_WITH_FALLBACK.includes(channel.provider) ? createFallbackTitle(userMessage) : null;
}
