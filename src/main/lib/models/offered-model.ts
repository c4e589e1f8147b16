// If the service is on this machine, people edit its list of models while the program is running. So the list is read
// again before a model is used.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { type ModelChoice, resolvePersonalCloudModel } from "@velmora/shared/utils/models/model-choice.ts";
import { getSettings } from "../settings/settings-service.ts";
import { getChannelById, listChannels } from "./channel-manager.ts";
import { getModelAccount } from "./model-account.ts";

/** Returns the chosen model. If it is no longer offered, returns the default for new works. */
export async function findOfferedModel<Asked extends Partial<ModelChoice>>(asked: Asked): Promise<Asked> {
  // If the list can't be read, the choice isn't changed. The request for a credential, which comes next, retries and
  // reports the error.
  if (!asked.channelId || !(await readNow())) return asked;
  const channel = getChannelById(asked.channelId);
  if (!channel?.officialCloud || channel.enabled) return asked;
  const { agentChannelId, agentModelId } = getSettings();
  const choice = resolvePersonalCloudModel(listChannels(), agentChannelId, agentModelId);
  return choice ? { ...asked, ...choice } : asked;
}

/** For choosing a model. If the service can't be reached, returns the last known channels. */
export async function listChannelsNow(): Promise<ModelChannel[]> {
  await readNow();
  return listChannels();
}

async function readNow(): Promise<boolean> {
  try {
    const account = getModelAccount();
    await account?.readModels?.();
    return account?.readModels !== undefined;
  } catch (error) {
    console.warn("[模型目录] 无法读取最新的模型列表:", error);
    return false;
  }
}
