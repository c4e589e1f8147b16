// Chooses the model that new sessions start with, and that replaces a model which is no longer offered.
import type { ModelChannel } from "../../types/model-channel.ts";
import { RECOMMENDED_MODEL_ID } from "./model-recommendations.ts";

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
