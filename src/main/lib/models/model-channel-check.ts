// Checks whether an official channel can be used, without calling a model and without cost: it asks the gateway for the
// models that the channel's credential may use.
import { randomUUID } from "node:crypto";
import type { ModelChannel, ModelChannelTestResult } from "@velmora/shared/types/model-channel.ts";
import { gatewayPath, isLoopback, keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import { releaseModelChannelKey, resolveModelChannelKey } from "./model-channel-credentials.ts";
import { normalizeHttpResponse, normalizeRequestError } from "./model-channel-test-error.ts";
import { getModelChannel } from "./model-channels.ts";
import { getFetchFn } from "./proxy-fetch.ts";
import { getEffectiveProxyUrl } from "./proxy-settings.ts";

const TEST_TIMEOUT_MS = 15_000;

/** Never throws. Errors are in the result. */
export async function testModelChannel(
  channelId: string,
  timeoutMs = TEST_TIMEOUT_MS,
): Promise<ModelChannelTestResult> {
  const channel = getModelChannel(channelId);
  if (!channel?.officialCloud) return { success: false, message: "请选择Velmora云模型" };
  let credential: string | undefined;
  try {
    credential = await resolveModelChannelKey(channelId, randomUUID());
    const url = modelsUrl(channel.baseUrl);
    // No proxy for a gateway on this machine, since the proxy could not reach it.
    const proxyUrl = isLoopback(url) ? undefined : await getEffectiveProxyUrl();
    const response = await getFetchFn(proxyUrl)(url, {
      redirect: "error",
      headers: { Authorization: `Bearer ${credential}` },
      signal: AbortSignal.timeout(timeoutMs),
    });
    if (!response.ok) return await normalizeHttpResponse(response);
    return offersModel(await response.json(), channel)
      ? { success: true, message: "Velmora云授权与模型路由可用（未调用模型、未产生费用）" }
      : { success: false, message: "云授权未返回所选模型，请刷新模型目录" };
  } catch (error) {
    return normalizeRequestError(error);
  } finally {
    if (credential) await releaseModelChannelKey(credential);
  }
}

/** The address of the gateway's list of models, for any endpoint that is stored in the channel. */
function modelsUrl(baseUrl: string): URL {
  const url = new URL(baseUrl);
  if (!keepsCredentials(url)) throw new Error("Velmora云服务需要 HTTPS");
  url.pathname = `${gatewayPath(url)}/models`;
  url.search = "";
  url.hash = "";
  return url;
}

function offersModel(answer: unknown, { models }: ModelChannel): boolean {
  const { data } = (answer ?? {}) as { data?: unknown };
  if (!Array.isArray(data)) return false;
  return models.some((model) => model.enabled && data.some((entry) => entry?.id === model.id));
}
