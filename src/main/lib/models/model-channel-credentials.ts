// The credentials for requests to a channel. The account issues one for each run, and it must be released after the
// run. So callers release it in a `finally`.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { getModelAccount } from "./model-account.ts";
import { getModelChannel, requireOfficial } from "./model-channels.ts";
import { lazySafeStorage } from "./safe-storage.ts";

/** Gets a credential for one run. Pass it to `releaseModelChannelKey` after the last request. */
export async function resolveModelChannelKey(channelId: string, sessionId?: string): Promise<string> {
  const { provider } = requireOfficial(getModelChannel(channelId), channelId);
  if (provider === "openai-codex" || provider === "xai") {
    throw new Error("订阅模型直连已停用，请选择Velmora云模型");
  }
  return getModelAccount()?.authorize(channelId, sessionId) ?? decryptApiKey(channelId);
}

/** Never fails, since a credential expires by itself. */
export async function releaseModelChannelKey(credential: string): Promise<void> {
  try {
    await getModelAccount()?.release(credential);
  } catch (error) {
    console.warn("个人云凭据撤销未确认，中央到期后将拒绝使用", error);
  }
}

export const getOwnerId = () => getModelAccount()?.ownerId() ?? null;

/** Returns the decrypted key, for the account that owns the channel. */
export function decryptApiKey(channelId: string): string {
  const channel = requireOfficial(getModelChannel(channelId), channelId);
  if (channel.officialCloud.ownerId !== getOwnerId()) {
    throw new Error("请登录该官方模型渠道所属的Kestrun账户");
  }
  return decryptKey(channel);
}

/** Older versions stored the key as it is if the system had no secure storage. */
export function decryptKey({ apiKey }: Pick<ModelChannel, "apiKey">): string {
  if (!lazySafeStorage.isEncryptionAvailable()) return apiKey;
  try {
    return lazySafeStorage.decryptString(Buffer.from(apiKey, "base64"));
  } catch (error) {
    console.error("[渠道管理] 解密 API Key 失败:", error);
    throw new Error("解密 API Key 失败", { cause: error });
  }
}
