import { resolvePersonalCloudModel } from "@velmora/shared/utils/models/model-choice.ts";
import { useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { usableModelChannelIds } from "../../rules/model-channels.ts";
import { batch } from "../../state/batch.ts";
import { selectedChatModelAtom } from "../../state/chat.ts";
import { sameList } from "../../state/collections.ts";
import { modelChannelsAtom, modelChannelsLoadedAtom } from "../../state/models.ts";
import { readModelChannelsAtom } from "../../state/read-model-channels.ts";
import {
  currentWorkspaceAtom,
  currentWorkspaceIdAtom,
  workspacesAtom,
  workspacesLoadedAtom,
  workspacesReadAtom,
} from "../../state/sessions.ts";
import { changeSettingsAtom, settingsAtom, settingsReadAtom } from "../../state/settings.ts";
import { until } from "../../state/until.ts";
import { followCapabilities } from "./capability-notices.ts";

/** Loads the model channels, the defaults for new sessions and the workspaces, and keeps them up to date. */
export function AgentSettingsInitializer() {
  const store = useStore();
  useEffect(() => {
    loadAgentSettings(store)
      .catch((error) => console.error("[AgentSettings] 初始化失败:", error))
      .finally(() => store.set(workspacesLoadedAtom, true));
  }, [store]);

  // Reloads the models when the window gets the focus, because people may add new ones in another program.
  useEffect(() => {
    const read = () =>
      store.set(readModelChannelsAtom).catch((error) => console.error("[AgentSettings] 刷新模型列表失败:", error));
    window.addEventListener("focus", read);
    return () => window.removeEventListener("focus", read);
  }, [store]);

  const slug = useAtomValue(currentWorkspaceAtom)?.slug;
  useEffect(() => followCapabilities(store, slug), [store, slug]);
  return null;
}

async function loadAgentSettings(store: Store): Promise<void> {
  const channels = await pageBridge.listChannels();
  await until(store, settingsReadAtom, Boolean);
  const settings = store.get(settingsAtom);
  const channelIds = usableModelChannelIds(channels);
  const choice = resolvePersonalCloudModel(channels, settings.agentChannelId, settings.agentModelId);
  batch(store, (_get, set) => {
    set(modelChannelsAtom, channels);
    set(modelChannelsLoadedAtom, true);
  });

  const chatModel = store.get(selectedChatModelAtom);
  if (chatModel && !channels.some(({ id }) => id === chatModel.channelId)) {
    console.warn("[AgentSettings] Chat selectedModel 指向已删除的渠道，清除");
    store.set(selectedChatModelAtom, null);
  }

  // Updates the settings if channels were added or removed. An undefined member deletes the setting.
  const repairs = {
    ...(!sameList(channelIds, settings.agentChannelIds ?? []) && { agentChannelIds: channelIds }),
    ...(choice?.channelId !== settings.agentChannelId && { agentChannelId: choice?.channelId }),
    ...(choice?.modelId !== settings.agentModelId && { agentModelId: choice?.modelId }),
  };
  if (Object.keys(repairs).length > 0) void store.set(changeSettingsAtom, repairs);

  await until(store, workspacesReadAtom, Boolean);
  const workspaces = store.get(workspacesAtom);
  const saved = workspaces.find((workspace) => workspace.id === settings.agentWorkspaceId);
  store.set(currentWorkspaceIdAtom, (saved ?? workspaces[0])?.id ?? null);
}
