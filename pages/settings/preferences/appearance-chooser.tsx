import { useAtomValue, useSetAtom } from "jotai";
import { useState } from "react";
import { chooseReadingThemeAtom } from "../../state/theme/choose-theme.ts";
import { readingThemeAtom } from "../../state/theme/theme.ts";
import { READING_THEMES } from "../../state/theme/theme-rules.ts";
import { PreferenceChoice } from "./preference-fields.tsx";

const WITHOUT_SYSTEM = READING_THEMES.filter((theme) => theme.value !== "system");

/** The compact form leaves out the theme of the system, unless it is selected when the chooser opens. */
export function AppearanceChooser({ compact = false }: { compact?: boolean }) {
  const theme = useAtomValue(readingThemeAtom);
  const [isShort] = useState(compact && theme !== "system");
  return (
    <PreferenceChoice
      label="读写底色"
      value={theme}
      options={isShort ? WITHOUT_SYSTEM : READING_THEMES}
      onChange={useSetAtom(chooseReadingThemeAtom)}
    />
  );
}
