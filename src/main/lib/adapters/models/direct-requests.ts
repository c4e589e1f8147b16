// Asks a channel's model outside of a session: for chats, titles and pictures.
import { resolveTitleBaseUrl } from "@velmora/core/providers/base-urls.ts";
import { getAdapter } from "@velmora/core/providers/registry.ts";
import { buildTitleRequest, fetchTitle } from "@velmora/core/providers/title-request.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { ModelManner, ProviderAdapter } from "@velmora/shared/types/provider-adapter.ts";
import { runWithModelRoute } from "../../models/model-route.ts";
import { resolvePiModelDefaults } from "./pi-model-defaults.ts";

export interface DirectModel {
  adapter: ProviderAdapter;
  /** What each request begins with. */
  target: { baseUrl: string; modelId: string; manner: ModelManner };
  /** True if the model's provider refuses pictures. */
  isBlind: boolean;
}

export async function findDirectModel(channel: ModelChannel, modelId: string): Promise<DirectModel> {
  const { provider, officialCloud } = channel;
  const manner = await resolvePiModelDefaults(provider, modelId, officialCloud);
  return {
    adapter: getAdapter(provider),
    target: { baseUrl: resolveTitleBaseUrl(channel), modelId, manner },
    isBlind: !manner.input.includes("image"),
  };
}

/** Null when the model gave no answer. */
export async function requestTitle(
  channel: ModelChannel,
  apiKey: string,
  modelId: string,
  prompt: string,
): Promise<string | null> {
  const { adapter, target } = await findDirectModel(channel, modelId);
  const request = buildTitleRequest(adapter, { ...target, apiKey, prompt });
  return runWithModelRoute(() => fetchTitle(request, adapter));
}
