// The person's settings. There is no cache: "settings.json" of the data root is the state, so that settings follow the
// signed-in account and every caller sees the last change. All calls are synchronous: a page may save while it unloads.

import { existsSync } from "node:fs";
import { type AppSettings, createDefaultSettings } from "@velmora/shared/types/settings.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getActiveAgentDataScopeKey, getAgentProfileSettingsPath, getSettingsPath } from "../storage/config-paths.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { SETTINGS_FIELDS } from "./settings-fields.ts";

type StoredSettings = Record<string, unknown>;

/** Their defaults replace an empty text too. */
const NEVER_EMPTY: readonly string[] = ["themeMode", "interfaceVariant"] satisfies (keyof AppSettings)[];

export function getSettings(): AppSettings {
  const settings = readGlobalSettings();
  if (getActiveAgentDataScopeKey() === undefined) return settings;
  return { ...settings, agentWorkspaceId: readScopedWorkspaceId() };
}

/** A member of `updates` without a value removes the key; null is stored as null. */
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
  return getSettings();
}

/** The settings of the data root, without what an active identity keeps for itself. Never throws. */
export function readGlobalSettings(): AppSettings {
  const stored = read(readJsonFileSafe);
  if (stored === null) console.error("[设置] 读取失败:", getSettingsPath());
  return toSettings(stored ?? {});
}

export function isAgentMarketPreviewEnabled(settings: Partial<AppSettings> = getSettings()): boolean {
  return settings.agentMarketPreviewEnabled ?? true;
}

/** A missing file means the defaults, even while its backup is there: deleting it resets the settings. */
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

/** Members of older versions that nothing uses any more. One of them is a secret, which no page may see. */
function dropRetired(settings: StoredSettings): StoredSettings {
  const { experimentalAgentRuntimeSwitchEnabled: _, ...kept } = settings;
  if (!isRecord(kept.voiceDictation)) return kept;
  const { accessToken: __, ...voiceDictation } = kept.voiceDictation;
  return { ...kept, voiceDictation };
}
