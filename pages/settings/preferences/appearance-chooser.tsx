import { useAtomValue, useSetAtom } from "jotai";
import { chooseReadingThemeAtom, readingThemeAtom } from "../../state/theme/theme.ts";
import { READING_THEMES } from "../../state/theme/theme-rules.ts";
import { PreferenceChoice } from "./preference-fields.tsx";

const WITHOUT_SYSTEM = READING_THEMES.filter((theme) => theme.value !== "system");

export function AppearanceChooser({ compact = false }: { compact?: boolean }) {
  return (
    <PreferenceChoice
      label="读写底色"
      value={useAtomValue(readingThemeAtom)}
      options={compact ? WITHOUT_SYSTEM : READING_THEMES}
      onChange={useSetAtom(chooseReadingThemeAtom)}
    />
  );
}
