// Where the service lies on this machine, the person edits its list of models while the program runs. Whoever is about to ask
// a model looks here first, so that the next message works with what is offered now.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { type ModelChoice, resolvePersonalCloudModel } from "@velmora/shared/utils/models/model-choice.ts";
import { getSettings } from "../settings/settings-service.ts";
import { getChannelById, listChannels } from "./channel-manager.ts";
import { getModelAccount } from "./model-account.ts";

/** What was asked for, or what new works start with where that is offered no longer. */
export async function findOfferedModel<Asked extends Partial<ModelChoice>>(asked: Asked): Promise<Asked> {
  // Without the list: whoever asks for the credential next is told why, and has the patience for a service that is just starting.
  if (!asked.channelId || !(await readNow())) return asked;
  const channel = getChannelById(asked.channelId);
  if (!channel?.officialCloud || channel.enabled) return asked;
  const { agentChannelId, agentModelId } = getSettings();
  const choice = resolvePersonalCloudModel(listChannels(), agentChannelId, agentModelId);
  return choice ? { ...asked, ...choice } : asked;
}

/** For a person who is about to choose. Without the service, as they were. */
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
