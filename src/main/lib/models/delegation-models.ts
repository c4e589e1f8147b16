// Finds the model for delegated work by its id: an enabled model in an enabled channel of the signed-in account, if
// possible in the parent's channel. Each error begins with `purpose`, so that people know which request has failed.
import type { DelegationModelChoice } from "@velmora/shared/types/model-channel.ts";
import { getOwnerId } from "./model-channel-credentials.ts";
import { getModelChannel, listModelChannels } from "./model-channels.ts";

export interface DelegationModel {
  channelId: string;
  channelName: string;
  modelId: string;
  /** True if the channel isn't the parent's. */
  crossChannel: boolean;
}

/** The models of the parent's channel come first. */
export function listDelegationModelChoices(parentChannelId?: string): DelegationModelChoice[] {
  const owner = getOwnerId();
  if (!owner) return [];
  const usable = listModelChannels().filter(
    ({ enabled, officialCloud }) => enabled && officialCloud?.ownerId === owner && officialCloud.payer === "personal",
  );
  const isParent = (channel: { id: string }) => Number(channel.id === parentChannelId);
  return usable
    .sort((one, other) => isParent(other) - isParent(one))
    .flatMap(({ id, name, models }) =>
      models
        .filter((model) => model.enabled)
        .map((model) => ({ channelId: id, channelName: name, modelId: model.id, modelName: model.name })),
    );
}

export function resolveDelegationModel(request: {
  modelId: string;
  parentChannelId?: string;
  purpose: string;
}): DelegationModel {
  const { purpose, parentChannelId } = request;
  const modelId = requireModelId(request.modelId, purpose);
  const choices = listDelegationModelChoices(parentChannelId);
  const choice = choices.find((candidate) => candidate.modelId === modelId);
  if (!choice) {
    const offered = choices.map((candidate) => candidate.modelId).join("、") || "（无）";
    throw new Error(`${purpose}找不到可用的模型: ${modelId}。当前账号可选: ${offered}`);
  }
  const { channelId, channelName } = choice;
  return { channelId, channelName, modelId, crossChannel: channelId !== parentChannelId };
}

/** Returns the trimmed id. Undefined if there is none. */
export function assertEnabledModelForChannel(request: {
  channelId?: string;
  modelId?: string;
  purpose: string;
}): string | undefined {
  const { channelId, purpose } = request;
  if (request.modelId === undefined) return undefined;
  const modelId = requireModelId(request.modelId, purpose);
  if (!channelId) throw new Error(`${purpose}需要可用的 channelId`);
  const channel = getModelChannel(channelId);
  if (!channel?.enabled) throw new Error(`${purpose}引用的渠道不存在或未启用: ${channelId}`);
  if (!channel.models.some((model) => model.enabled && model.id === modelId)) {
    throw new Error(`${purpose}模型不属于当前渠道或未启用: ${modelId}`);
  }
  return modelId;
}

function requireModelId(modelId: string, purpose: string): string {
  const trimmed = modelId.trim();
  if (!trimmed) throw new Error(`${purpose}模型 ID 不能为空`);
  return trimmed;
}
