// Apart from the theme itself, which each window needs before it has loaded anything else.
import { atom } from "jotai";
import { changeSettingsAtom } from "../settings.ts";
import { systemPrefersDarkAtom, themeModeAtom, themeStyleAtom } from "./theme.ts";
import { applyThemeClasses, DEFAULT_THEME_STYLE, READING_THEMES, type ReadingTheme } from "./theme-rules.ts";

/** Applies the selected theme immediately, and saves it. The core informs the other windows. */
export const chooseReadingThemeAtom = atom(null, (get, set, choice: ReadingTheme) => {
  const { mode } = READING_THEMES.find((theme) => theme.value === choice)!;
  set(themeModeAtom, mode);
  set(themeStyleAtom, DEFAULT_THEME_STYLE);
  applyThemeClasses(mode, DEFAULT_THEME_STYLE, get(systemPrefersDarkAtom));
  void set(changeSettingsAtom, { themeMode: mode, themeStyle: DEFAULT_THEME_STYLE });
});
