// Determines the theme of the page from the settings: paper, white or dark.
import type { InterfaceVariant, ThemeMode, ThemeStyle } from "@velmora/shared/types/settings.ts";

export const THEME_MODES: readonly ThemeMode[] = ["light", "dark", "system", "special"];

/**
 * Names from older settings. They have no colours of their own, and those that end with "-dark" mean the dark theme.
 */
export const THEME_STYLES: readonly ThemeStyle[] = [
  "default",
  "ocean-light",
  "ocean-dark",
  "forest-light",
  "forest-dark",
  "slate-light",
  "slate-dark",
  "terminal-dark",
];

export const DEFAULT_THEME_STYLE: ThemeStyle = "default";
export const DEFAULT_PAGE_VARIANT: InterfaceVariant = "modern";

export type ReadingTheme = "light" | "paper" | "night" | "system";

export const READING_THEMES: readonly { value: ReadingTheme; label: string; description: string; mode: ThemeMode }[] = [
  { value: "light", label: "明亮留白", description: "清爽留白，适合明亮的房间", mode: "light" },
  { value: "paper", label: "纸面", description: "默认外观，温暖纸色与墨色文字", mode: "special" },
  { value: "night", label: "夜读", description: "柔和暗面，陪你安静读写", mode: "dark" },
  { value: "system", label: "随设备作息", description: "随设备切换纸面与夜读", mode: "system" },
];

/**
 * The default mode in the settings is "light". If there is also no stored style, no theme was ever selected, and the
 * paper theme is used.
 */
export function normalizeStoredThemeMode(mode: ThemeMode, style: ThemeStyle | undefined): ThemeMode {
  return mode === "light" && !style ? "special" : mode;
}

export function readingThemeOf(mode: ThemeMode, style: ThemeStyle = DEFAULT_THEME_STYLE): ReadingTheme {
  if (mode === "special") return style.endsWith("-dark") ? "night" : "paper";
  return mode === "dark" ? "night" : mode;
}

export function resolveThemeTone(mode: ThemeMode, style: ThemeStyle, systemDark: boolean): "light" | "dark" {
  const theme = readingThemeOf(mode, style);
  return theme === "night" || (theme === "system" && systemDark) ? "dark" : "light";
}

type ClassList = Pick<DOMTokenList, "add" | "remove" | "toggle">;

export function applyThemeClasses(
  mode: ThemeMode,
  style: ThemeStyle = DEFAULT_THEME_STYLE,
  systemDark = true,
  classes: ClassList = document.documentElement.classList,
): void {
  classes.remove(...THEME_STYLES.map((name) => `theme-${name}`));
  classes.add("personal-paper");
  classes.toggle("personal-light", readingThemeOf(mode, style) === "light");
  classes.toggle("dark", resolveThemeTone(mode, style, systemDark) === "dark");
}

/** Only one variant of the interface is left, regardless of the stored setting. */
export function applyInterfaceVariantClass(): void {
  const classes = document.documentElement.classList;
  classes.remove("ui-classic");
  classes.add("ui-modern");
}
