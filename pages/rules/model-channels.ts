// Which model channels agents may use, and the names under which models are shown.
import type { ModelChannel, ModelProvider } from "@velmora/shared/types/model-channel.ts";

export type { ModelChoice } from "@velmora/shared/utils/models/model-choice.ts";

/** Older versions let people add channels by hand. These are still stored, but no run can use them. */
export function usableModelChannelIds(channels: ModelChannel[]): string[] {
  return channels.filter((channel) => channel.enabled && channel.officialCloud).map((channel) => channel.id);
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
