import { useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { applyMarkdownFontSize } from "../../settings/preferences/font-size.ts";
import { PREFERENCE_TOGGLES } from "../../settings/preferences/preference-toggles.ts";
import { batch } from "../../state/batch.ts";
import { markdownFontSizeAtom, notificationSoundsAtom } from "../../state/preferences.ts";
import {
  installShortcutDispatcher,
  sendWithCmdEnterAtom,
  setShortcutOverrides,
  shortcutOverridesAtom,
} from "../commands/shortcut-registry.ts";

/**
 * Takes over what the person prefers, once when the window opens; later changes come from this window's own switches.
 */
export function PreferencesInitializer() {
  const store = useStore();
  useEffect(() => {
    installShortcutDispatcher();
    loadPreferences(store).catch((error) => console.error("[UI偏好] 初始化失败:", error));
  }, [store]);
  const overrides = useAtomValue(shortcutOverridesAtom);
  useEffect(() => setShortcutOverrides(overrides), [overrides]);
  return null;
}

async function loadPreferences(store: Store): Promise<void> {
  const settings = await pageBridge.getSettings();
  const fontSize = settings.markdownFontSize ?? "medium";
  applyMarkdownFontSize(fontSize);
  batch(store, (_get, set) => {
    for (const { cell, setting, fallback } of PREFERENCE_TOGGLES) set(cell, settings[setting] ?? fallback);
    set(notificationSoundsAtom, settings.notificationSounds ?? {});
    set(markdownFontSizeAtom, fontSize);
    set(shortcutOverridesAtom, settings.shortcutOverrides ?? {});
    set(sendWithCmdEnterAtom, settings.sendWithCmdEnter ?? false);
  });
}
