// If the service is on this machine, people edit its list of models while the program is running. So the list is read
// again before a model is used.
import { DEMONSTRATION_MODEL } from "@velmora/shared/config/demonstration-model.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { type ModelChoice, resolvePersonalCloudModel } from "@velmora/shared/utils/models/model-choice.ts";
import { getSettings } from "../settings/settings-service.ts";
import { getModelAccount } from "./model-account.ts";
import { getModelChannel, listModelChannels } from "./model-channels.ts";

/**
 * Brings the channels up to date before one of them is used. If the list can't be read, they stay as they are: the
 * request for a credential, which comes next, retries and reports the error.
 */
export async function refreshOfferedModels(): Promise<void> {
  try {
    await getModelAccount()?.readModels?.();
  } catch (error) {
    console.warn("[模型目录] 无法读取最新的模型列表:", error);
  }
}

/**
 * The chosen model or, if that is gone and nothing has been said yet, the one that new sessions start with. Later, only
 * the person may change it, since another provider would read the whole conversation. But the demonstration promises
 * that the model which the person enters answers the next message.
 */
export function findModelToBegin<Asked extends Partial<ModelChoice> & Pick<ModelChoice, "channelId">>(
  asked: Asked,
  isUnused: () => boolean,
): Asked {
  const channel = getModelChannel(asked.channelId);
  if (!channel?.officialCloud || channel.enabled) return asked;
  if (!channel.models.some(({ id }) => id === DEMONSTRATION_MODEL) && !isUnused()) return asked;
  const { agentChannelId, agentModelId } = getSettings();
  const choice = resolvePersonalCloudModel(listModelChannels(), agentChannelId, agentModelId);
  return choice ? { ...asked, ...choice } : asked;
}

/** For choosing a model. If the service can't be reached, returns the last known channels. */
export async function listModelChannelsNow(): Promise<ModelChannel[]> {
  await refreshOfferedModels();
  return listModelChannels();
}
