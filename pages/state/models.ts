// The model channels, and the defaults for new sessions.
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { atom } from "jotai";
import { settingAtom } from "./settings.ts";

export const modelChannelsAtom = atom<ModelChannel[]>([]);
/** True after the first list was loaded. */
export const modelChannelsLoadedAtom = atom(false);
/** The model of new sessions. Empty if there is none, or until the settings were loaded. */
export const defaultModelAtom = atom((get) => ({
  channelId: get(settingAtom("agentChannelId")),
  modelId: get(settingAtom("agentModelId")),
}));

/** Whether the composer's model picker is open. An error card also opens it, to offer another model. */
export const modelPickerOpenAtom = atom(false);
