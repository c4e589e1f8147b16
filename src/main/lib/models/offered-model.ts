// If the service is on this machine, people edit its list of models while the program is running. So the list is read
// again before a model is used.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { listChannels } from "./channel-manager.ts";
import { getModelAccount } from "./model-account.ts";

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

/** For choosing a model. If the service can't be reached, returns the last known channels. */
export async function listChannelsNow(): Promise<ModelChannel[]> {
  await refreshOfferedModels();
  return listChannels();
}
