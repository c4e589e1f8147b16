// Stores the current theme in the page's storage, so that the next start can use it before the settings are loaded. A
// script in the page's head reads the same keys, so the values are plain text instead of JSON.
import type { InterfaceVariant, ThemeMode, ThemeStyle } from "@velmora/shared/types/settings.ts";
import { DEFAULT_PAGE_VARIANT, DEFAULT_THEME_STYLE, THEME_MODES, THEME_STYLES } from "./theme-rules.ts";

const MODE_KEY = "velmora-theme-mode";
const STYLE_KEY = "velmora-theme-style";
const VARIANT_KEY = "velmora-interface-variant";

export const readCachedThemeMode = (): ThemeMode => read(MODE_KEY, THEME_MODES, "special");
export const readCachedThemeStyle = (): ThemeStyle => read(STYLE_KEY, THEME_STYLES, DEFAULT_THEME_STYLE);
export const readCachedInterfaceVariant = (): InterfaceVariant =>
  read(VARIANT_KEY, ["classic", "modern"], DEFAULT_PAGE_VARIANT);

export const cacheThemeMode = (mode: ThemeMode) => write(MODE_KEY, mode);
export const cacheThemeStyle = (style: ThemeStyle) => write(STYLE_KEY, style);
export const cacheInterfaceVariant = (variant: InterfaceVariant) => write(VARIANT_KEY, variant);

function read<Value extends string>(key: string, known: readonly Value[], fallback: Value): Value {
  try {
    const stored = localStorage.getItem(key);
    return known.find((value) => value === stored) ?? fallback;
  } catch {
    return fallback;
  }
}

function write(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // Without storage, the next start uses the default theme until the settings have been loaded.
  }
}
