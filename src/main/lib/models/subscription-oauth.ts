// Channels for subscriptions with a person's own login. They can't be used any more. Renewed logins aren't stored
// either, since no channel's key may change.
import type { ModelChannel, ModelChannelPlanQuota } from "@velmora/shared/types/model-channel.ts";
import { shareWork } from "@velmora/shared/utils/share-work.ts";
import { decryptKey } from "./model-channel-credentials.ts";
import { getModelChannel, updateModelChannel } from "./model-channels.ts";
import {
  type CodexOAuthCredentials,
  isCodexCredentialExpired,
  isXaiCredentialExpired,
  parseCodexCredentials,
  parseXaiCredentials,
  serializeCodexCredentials,
  serializeXaiCredentials,
  type XaiOAuthCredentials,
} from "./subscription-credentials.ts";
import { refreshCodexOAuth, refreshXaiOAuth } from "./subscription-refresh.ts";

export async function getModelChannelPlanQuota(channelId: string): Promise<ModelChannelPlanQuota> {
  return {
    provider: getModelChannel(channelId)?.provider ?? "openai",
    updatedAt: Date.now(),
    supported: false,
    windows: [],
    message: "请查看Velmora云额度与账单，客户端不查询供应商订阅额度",
  };
}

// --- Codex -----------------------------------------------------------------------------------------------------------

/** By channel id. Calls share a renewal, since a refresh token can be used only once. */
const pendingCodexRefreshes = new Map<string, Promise<CodexOAuthCredentials>>();

export async function resolveCodexOAuthCredentials(channelId: string): Promise<CodexOAuthCredentials> {
  const channel = getModelChannel(channelId);
  if (!channel) throw new Error(`渠道不存在: ${channelId}`);
  const stored = parseCodexCredentials(decryptKey(channel));
  if (!stored) throw new Error("ChatGPT 登录凭据无效或缺失，请重新登录");
  if (!isCodexCredentialExpired(stored)) return stored;
  return shareWork(pendingCodexRefreshes, channelId, async () => {
    const renewed = { accountId: stored.accountId, ...(await refreshCodexOAuth(stored.refresh)) };
    persistCodexOAuthCredentials(channelId, renewed);
    return renewed;
  });
}

export function persistCodexOAuthCredentials(channelId: string, credentials: CodexOAuthCredentials): void {
  const channel = requireProvider(channelId, "openai-codex", "Codex");
  const accountId = credentials.accountId ?? parseCodexCredentials(decryptKey(channel))?.accountId;
  updateModelChannel(channelId, { apiKey: serializeCodexCredentials({ ...credentials, accountId }) });
}

// --- xAI -------------------------------------------------------------------------------------------------------------

const pendingXaiRefreshes = new Map<string, Promise<XaiOAuthCredentials>>();
/** The latest login of each channel, which may be newer than the stored one. */
const rememberedXaiCredentials = new Map<string, XaiOAuthCredentials>();

export async function resolveXaiOAuthCredentials(channelId: string): Promise<XaiOAuthCredentials> {
  const channel = getModelChannel(channelId);
  if (channel?.provider !== "xai") throw new Error("xAI 订阅渠道不存在或类型不匹配");
  const stored = parseXaiCredentials(decryptKey(channel));
  if (!stored) throw new Error("xAI 登录凭据无效或缺失，请重新登录");
  if (!isXaiCredentialExpired(stored)) return rememberXaiOAuthCredentials(channelId, stored);
  const renewed = await refreshXaiOAuthCredentialsSerial(channelId, stored, refreshXaiOAuth);
  persistXaiOAuthCredentials(channelId, renewed);
  return renewed;
}

export async function refreshXaiOAuthCredentialsSerial(
  channelId: string,
  stored: XaiOAuthCredentials,
  refresh: (refreshToken: string) => Promise<XaiOAuthCredentials>,
): Promise<XaiOAuthCredentials> {
  const remembered = rememberedXaiCredentials.get(channelId);
  const isNewer = remembered && (remembered.access !== stored.access || remembered.refresh !== stored.refresh);
  if (!pendingXaiRefreshes.has(channelId) && isNewer && !isXaiCredentialExpired(remembered, 0)) return remembered;
  return shareWork(pendingXaiRefreshes, channelId, async () => {
    const renewed = await refresh((remembered ?? stored).refresh);
    return rememberXaiOAuthCredentials(channelId, renewed, true);
  });
}

/** Keeps the login that is valid longer, or this one with `force`. Returns the one that was kept. */
export function rememberXaiOAuthCredentials(
  channelId: string,
  credentials: XaiOAuthCredentials,
  force = false,
): XaiOAuthCredentials {
  const remembered = rememberedXaiCredentials.get(channelId);
  if (remembered && !force && credentials.expires <= remembered.expires) return remembered;
  rememberedXaiCredentials.set(channelId, credentials);
  return credentials;
}

export function persistXaiOAuthCredentials(channelId: string, credentials: XaiOAuthCredentials): void {
  requireProvider(channelId, "xai", "xAI");
  updateModelChannel(channelId, { apiKey: serializeXaiCredentials(credentials) });
  rememberXaiOAuthCredentials(channelId, credentials, true);
}

// ---------------------------------------------------------------------------------------------------------------------

function requireProvider(channelId: string, provider: ModelChannel["provider"], label: string): ModelChannel {
  const channel = getModelChannel(channelId);
  if (channel?.provider !== provider) throw new Error(`${label} 渠道不存在或类型不匹配: ${channelId}`);
  return channel;
}
