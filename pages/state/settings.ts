// The settings of this account. The core tells of each change; what is chosen on this page is shown at once and then
// saved.
import { type SettingName, type SettingValues, settingOf } from "@velmora/shared/config/settings.ts";
import { atom, type WritableAtom } from "jotai";
import type { Store } from "jotai/vanilla";
import { followAll } from "./follow.ts";

/** As the core has them. Only `followSettings` writes them. */
export const settingsAtom = atom<Partial<SettingValues>>({});
/** True once the settings at start have arrived or failed. */
export const settingsReadAtom = atom(false);

export function followSettings(store: Store): () => void {
  return followAll<SettingValues>(store, settingsAtom, pageBridge.getSettings, pageBridge.onSettingsChanged, () =>
    store.set(settingsReadAtom, true),
  );
}

/** Chosen here and not saved yet, or for good if that has failed: then the next start shows what was stored. */
const chosenAtom = atom<Partial<SettingValues>>({});

type Value<Name extends SettingName> = ReturnType<typeof settingOf<Name>>;
type SettingCell<Name extends SettingName> = WritableAtom<Value<Name>, [Value<Name>], Promise<boolean>>;

const cells = new Map<SettingName, SettingCell<never>>();

/** One setting, to be read and chosen. Choosing it gives whether it was saved. */
export function settingAtom<Name extends SettingName>(name: Name): SettingCell<Name> {
  const known = cells.get(name) as SettingCell<Name> | undefined;
  if (known) return known;
  const cell: SettingCell<Name> = atom(
    (get) => settingOf({ ...get(settingsAtom), ...get(chosenAtom) }, name),
    async (get, set, value) => {
      set(chosenAtom, (chosen) => ({ ...chosen, [name]: value }));
      try {
        await pageBridge.updateSettings({ [name]: value });
      } catch (error) {
        console.error(`[设置] ${name} 没能保存:`, error);
        return false;
      }
      if (get(chosenAtom)[name] === value) set(chosenAtom, ({ [name]: _saved, ...others }) => others);
      return true;
    },
  );
  cells.set(name, cell as unknown as SettingCell<never>);
  return cell;
}
