// The theme of this window.
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import { atom } from "jotai";
import { lazyAtom } from "../cells.ts";
import {
  cacheInterfaceVariant,
  cacheThemeMode,
  cacheThemeStyle,
  readCachedInterfaceVariant,
  readCachedThemeMode,
  readCachedThemeStyle,
} from "./theme-cache.ts";
import {
  DEFAULT_PAGE_VARIANT,
  DEFAULT_THEME_STYLE,
  normalizeStoredThemeMode,
  readingThemeOf,
  resolveThemeTone,
} from "./theme-rules.ts";

// The initial values are those of the last start, so that the colours don't change when the settings have been loaded.
export const themeModeAtom = lazyAtom(readCachedThemeMode, cacheThemeMode);
export const themeStyleAtom = lazyAtom(readCachedThemeStyle, cacheThemeStyle);
export const interfaceVariantAtom = lazyAtom(readCachedInterfaceVariant, cacheInterfaceVariant);
export const systemPrefersDarkAtom = lazyAtom(systemPrefersDark, () => {});

export const resolvedThemeAtom = atom((get) =>
  resolveThemeTone(get(themeModeAtom), get(themeStyleAtom), get(systemPrefersDarkAtom)),
);
export const readingThemeAtom = atom((get) => readingThemeOf(get(themeModeAtom), get(themeStyleAtom)));

/** The browser's information about the system's theme, used until the core has responded. */
export function systemPrefersDark(): boolean {
  return globalThis.matchMedia?.("(prefers-color-scheme: dark)").matches ?? true;
}

/** Applies the theme from the settings, after loading them or after a change in another window. */
export const takeThemeSettingsAtom = atom(
  null,
  (_get, set, settings: Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">) => {
    set(themeModeAtom, normalizeStoredThemeMode(settings.themeMode, settings.themeStyle));
    set(themeStyleAtom, settings.themeStyle || DEFAULT_THEME_STYLE);
    set(interfaceVariantAtom, settings.interfaceVariant || DEFAULT_PAGE_VARIANT);
  },
);
