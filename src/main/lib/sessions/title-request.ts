// Sends one title prompt to a channel's model, through the user's proxy where there is one.
import { resolveTitleBaseUrl } from "@velmora/core/providers/base-urls.ts";
import { getAdapter } from "@velmora/core/providers/registry.ts";
import { fetchTitle } from "@velmora/core/providers/title-request.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { getEffectiveProxyUrl } from "../models/proxy-settings.ts";
import { runWithPiRequestProxyScope } from "../models/request-proxy.ts";

export interface TitleConnectionSettings {
  proxyUrl?: string;
  noProxy?: string;
  /** What a proxy lets through. */
  transport: "sse" | "auto";
}

/** Null when the model gave no answer. */
export async function requestTitle(
  channel: ModelChannel,
  apiKey: string,
  modelId: string,
  prompt: string,
): Promise<string | null> {
  const adapter = getAdapter(channel.provider);
  const request = adapter.buildTitleRequest({ baseUrl: resolveTitleBaseUrl(channel), apiKey, modelId, prompt });
  return runWithModelRoute(() => fetchTitle(request, adapter));
}

/** What the operation fetches goes through the user's proxy, except to the hosts of the no-proxy list. */
export async function runWithModelRoute<Result>(operation: () => Promise<Result>): Promise<Result> {
  return runWithPiRequestProxyScope(resolveCodexTitleConnectionSettings(await getEffectiveProxyUrl()), operation);
}

/** Without a proxy of its own, the environment's counts. */
export function resolveCodexTitleConnectionSettings(
  proxyUrl: string | undefined,
  env: NodeJS.ProcessEnv = process.env,
): TitleConnectionSettings {
  const read = (name: string) => {
    const other = Object.keys(env).find((key) => key.toLowerCase() === name.toLowerCase() && env[key]?.trim());
    return env[name]?.trim() || (other && env[other]?.trim()) || undefined;
  };
  const proxy = proxyUrl?.trim() || read("HTTPS_PROXY") || read("HTTP_PROXY") || read("ALL_PROXY");
  const noProxy = read("NO_PROXY");
  return {
    ...(proxy && { proxyUrl: proxy }),
    ...(noProxy && { noProxy }),
    transport: proxy ? "sse" : "auto",
  };
}
