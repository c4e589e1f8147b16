// From what the settings say to what the page looks like: paper, clear white or night.
import type { InterfaceVariant, ThemeMode, ThemeStyle } from "@velmora/shared/types/settings.ts";

export const THEME_MODES: readonly ThemeMode[] = ["light", "dark", "system", "special"];

/** Names from older settings. They have no colours of their own: those that end in "-dark" mean the night. */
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

/** The settings start with "light"; whoever never chose a look has no style stored either, and gets paper. */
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

/** There is one variant of the interface left, whatever older settings say. */
export function applyInterfaceVariantClass(classes: ClassList = document.documentElement.classList): void {
  classes.remove("ui-classic");
  classes.add("ui-modern");
}
