// The settings of this account. The core sends an event for each change. A value that is changed on this page is shown
// immediately, and then saved.
import { type SettingName, type SettingValues, settingOf } from "@velmora/shared/config/settings.ts";
import { atom, type WritableAtom } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { followAll } from "./follow.ts";

/** The notice that a setting couldn't be saved. */
export const NOT_SAVED = "setting-not-saved";

/** The core's settings. Only `followSettings` writes them. */
export const settingsAtom = atom<Partial<SettingValues>>({});
/** True after the settings were loaded or loading has failed. */
export const settingsReadAtom = atom(false);

export function followSettings(store: Store): () => void {
  return followAll<SettingValues>(store, settingsAtom, pageBridge.getSettings, pageBridge.onSettingsChanged, () =>
    store.set(settingsReadAtom, true),
  );
}

/**
 * What the core carries out, by the stored value. The others are carried out by the pages, so a choice that couldn't be
 * saved still holds until the program is restarted.
 */
const CORE_SETTINGS: ReadonlySet<string> = new Set<SettingName>([
  "agentWorkspaceId",
  "archiveAfterDays",
  "autoCleanupArchivedDays",
  "autoCleanupTempOnStart",
  "feishuSessionMirror",
  "visionRelay",
  "windowsShellPreference",
]);

/** Values that were changed here and aren't saved yet. */
const chosenAtom = atom<Partial<SettingValues>>({});

type Value<Name extends SettingName> = ReturnType<typeof settingOf<Name>>;
type SettingCell<Name extends SettingName> = WritableAtom<Value<Name>, [Value<Name>], Promise<boolean>>;

const cells = new Map<SettingName, SettingCell<never>>();

/** Changes several settings together. Returns whether they were saved. */
export const changeSettingsAtom = atom(null, async (get, set, changes: Partial<SettingValues>): Promise<boolean> => {
  const names = Object.keys(changes) as SettingName[];
  const forget = (over: SettingName[]) => {
    const chosen = { ...get(chosenAtom) };
    for (const name of over) if (chosen[name] === changes[name]) delete chosen[name];
    set(chosenAtom, chosen);
  };
  set(chosenAtom, (chosen) => ({ ...chosen, ...changes }));
  try {
    await pageBridge.updateSettings(changes);
  } catch (error) {
    console.error(`[设置] ${names.join("、")} 没能保存:`, error);
    const lost = names.filter((name) => CORE_SETTINGS.has(name));
    forget(lost);
    toast.error("设置没能保存", {
      id: NOT_SAVED,
      description: lost.length > 0 ? getIpcErrorMessage(error, "请稍后再试") : "这次打开期间仍按你选的来",
    });
    return false;
  }
  forget(names);
  return true;
});

/** A cell for one setting. Writing it returns whether the value was saved. */
export function settingAtom<Name extends SettingName>(name: Name): SettingCell<Name> {
  const known = cells.get(name) as SettingCell<Name> | undefined;
  if (known) return known;
  const cell: SettingCell<Name> = atom(
    (get) => settingOf({ ...get(settingsAtom), ...get(chosenAtom) }, name),
    (_get, set, value) => set(changeSettingsAtom, { [name]: value }),
  );
  cells.set(name, cell as unknown as SettingCell<never>);
  return cell;
}
