// The person's settings. They are read from "settings.json" each time, so that they belong to the signed-in account and
// all callers see the latest change. All functions are synchronous, since a page may save while it is being closed.

import { existsSync } from "node:fs";
import { createDefaultSettings, type SettingName, settingOf } from "@velmora/shared/config/settings.ts";
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { Emitter } from "../../../host/emitter.ts";
import { getActiveAgentDataScopeKey, getAgentProfileSettingsPath, getSettingsPath } from "../storage/config-paths.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { SETTINGS_FIELDS } from "./settings-fields.ts";

type StoredSettings = Record<string, unknown>;

const events = new Emitter<{ changed: (settings: AppSettings) => void }>();

/** The listener gets all settings after each change. */
export function onSettingsChanged(listener: (settings: AppSettings) => void): () => void {
  return events.on("changed", listener);
}

/** For these, an empty text is replaced by the default as well. */
const NEVER_EMPTY: readonly string[] = ["themeMode", "interfaceVariant"] satisfies (keyof AppSettings)[];

export function getSettings(): AppSettings {
  const settings = readGlobalSettings();
  if (getActiveAgentDataScopeKey() === undefined) return settings;
  return { ...settings, agentWorkspaceId: readScopedWorkspaceId() };
}

/** What holds now, also if nobody has chosen a value yet. */
export const getSetting = <Name extends SettingName>(name: Name) => settingOf(getSettings(), name);

/** A member with the value undefined is removed, while null is stored. */
export function updateSettings(updates: Partial<AppSettings>): AppSettings {
  SETTINGS_FIELDS.assert(updates);
  try {
    const current = toSettings(read(readJsonFileForUpdate) ?? {});
    const updated = dropRetired({ ...current, ...updates });
    if (getActiveAgentDataScopeKey() !== undefined) {
      if (Object.hasOwn(updates, "agentWorkspaceId")) {
        writeJsonFileAtomic(getAgentProfileSettingsPath(), { agentWorkspaceId: updates.agentWorkspaceId });
      }
      updated.agentWorkspaceId = current.agentWorkspaceId;
    }
    writeJsonFileAtomic(getSettingsPath(), updated);
  } catch (error) {
    console.error("[设置] 写入失败:", error);
    throw new Error("写入应用设置失败", { cause: error });
  }
  console.log("[设置] 已更新 keys:", Object.keys(updates).join(", "));
  const settings = getSettings();
  events.emit("changed", settings);
  return settings;
}

/** The settings of the data root, without those that belong to an account. Never throws. */
export function readGlobalSettings(): AppSettings {
  const stored = read(readJsonFileSafe);
  if (stored === null) console.error("[设置] 读取失败:", getSettingsPath());
  return toSettings(stored ?? {});
}

export function isAgentMarketPreviewEnabled(): boolean {
  return getSetting("agentMarketPreviewEnabled");
}

/**
 * If the file is missing, the defaults are used, even if there is a backup: people can reset the settings by deleting
 * the file.
 */
function read(readStore: typeof readJsonFileSafe): StoredSettings | null {
  const path = getSettingsPath();
  return existsSync(path) ? readStore<StoredSettings>(path, { accepts: isRecord }) : {};
}

function readScopedWorkspaceId(): string | undefined {
  const stored = readJsonFileSafe<StoredSettings>(getAgentProfileSettingsPath(), { accepts: isRecord });
  return stored?.agentWorkspaceId as string | undefined;
}

function toSettings(read: StoredSettings): AppSettings {
  const stored = SETTINGS_FIELDS.dropBad(read);
  const missing = Object.entries(createDefaultSettings()).filter(
    ([key]) => stored[key] === undefined || stored[key] === null || (stored[key] === "" && NEVER_EMPTY.includes(key)),
  );
  return { ...dropRetired(stored), ...Object.fromEntries(missing) } as unknown as AppSettings;
}

/** Removes members of older versions. One of them is a secret, which pages must not get. */
function dropRetired(settings: StoredSettings): StoredSettings {
  const { experimentalAgentRuntimeSwitchEnabled: _, ...kept } = settings;
  if (!isRecord(kept.voiceDictation)) return kept;
  const { accessToken: __, ...voiceDictation } = kept.voiceDictation;
  return { ...kept, voiceDictation };
}
