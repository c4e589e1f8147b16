// Which model connections agents may use, which one new works start with, and what models are called.
import type { ModelChannel, ModelProvider } from "@velmora/shared/types/model-channel.ts";
import { RECOMMENDED_MODEL_ID } from "@velmora/shared/utils/models/model-recommendations.ts";

/** Connections that older versions let people set up by hand are kept, but no run can use them. */
export function agentUsableChannelIds(channels: ModelChannel[]): string[] {
  return channels.filter((channel) => channel.enabled && channel.officialCloud).map((channel) => channel.id);
}

export interface ModelChoice {
  channelId: string;
  modelId: string;
}

/** The stored choice as far as it still exists; without one the recommended model, else the first there is. */
export function resolvePersonalCloudModel(
  channels: ModelChannel[],
  channelId?: string,
  modelId?: string,
): ModelChoice | null {
  const candidates = channels
    .filter((channel) => channel.enabled && channel.officialCloud?.payer === "personal")
    .map((channel) => ({ id: channel.id, models: channel.models.filter((model) => model.enabled) }))
    .filter((channel) => channel.models.length > 0);
  const recommended =
    !channelId && !modelId
      ? candidates.find((channel) => channel.models.some((model) => model.id === RECOMMENDED_MODEL_ID))
      : undefined;
  const channel = candidates.find((candidate) => candidate.id === channelId) ?? recommended ?? candidates[0];
  if (!channel) return null;
  const wanted = modelId ?? (recommended && RECOMMENDED_MODEL_ID);
  const model = channel.models.find((candidate) => candidate.id === wanted) ?? channel.models[0]!;
  return { channelId: channel.id, modelId: model.id };
}

export function getModelDisplayName(modelId: string, channels: ModelChannel[]): string {
  for (const channel of channels) {
    const named = channel.models.find((model) => model.id === modelId && model.name && model.name !== modelId);
    if (named) return named.name;
  }
  return modelId;
}

export function getModelProvider(modelId: string, channels: ModelChannel[]): ModelProvider | undefined {
  return channels.find((channel) => channel.models.some((model) => model.id === modelId))?.provider;
}
