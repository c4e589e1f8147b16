// Loads the model channels, which can also be changed in "models.json", and selects the default model for new sessions.
import { type ModelChoice, resolvePersonalCloudModel } from "@velmora/shared/utils/models/model-choice.ts";
import { atom, type Getter } from "jotai";
import { defaultModelAtom, modelChannelsAtom, modelChannelsLoadedAtom } from "./models.ts";
import { unusedSessionsAtom } from "./sessions.ts";
import { changeSettingsAtom } from "./settings.ts";

export const readModelChannelsAtom = atom(null, async (get, set): Promise<void> => {
  const channels = await pageBridge.listChannels();
  set(modelChannelsAtom, channels);
  // The default model isn't known before the settings have been loaded.
  if (!get(modelChannelsLoadedAtom)) return;
  const { channelId, modelId } = get(defaultModelAtom);
  const choice = resolvePersonalCloudModel(channels, channelId, modelId);
  if (!choice) return;
  if (choice.channelId !== channelId || choice.modelId !== modelId) {
    await set(changeSettingsAtom, { agentChannelId: choice.channelId, agentModelId: choice.modelId });
  }
  await moveUnusedSessions(get, choice);
});

/** Unused sessions whose model was removed get an available one. */
async function moveUnusedSessions(get: Getter, { channelId, modelId }: ModelChoice): Promise<void> {
  const gone = new Set(get(modelChannelsAtom).flatMap(({ id, enabled }) => (enabled ? [] : id)));
  const unused = get(unusedSessionsAtom).filter(({ channelId }) => gone.has(channelId ?? ""));
  for (const { id } of unused) await pageBridge.updateAgentSessionModel(id, channelId, modelId);
}
