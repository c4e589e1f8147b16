// The emoji picker in Chinese and with the current theme. Its data is part of the pages, because by default it would be
// downloaded from the internet.
import i18n from "emoji-picker-element/i18n/zh_CN";
import Picker from "emoji-picker-element/picker";
import dataSource from "emoji-picker-element-data/zh/emojibase/data.json?url";
import { useAtomValue } from "jotai";
import { useEffect, useEffectEvent, useRef } from "react";
import { resolvedThemeAtom } from "../../state/theme/theme.ts";

/**
 * The emoji version that the bundled font supports. The picker's own detection would run before the font is loaded, and
 * find none.
 */
const EMOJI_VERSION = 15;

const STYLE = `
  width: 100%;
  height: 100%;
  --emoji-font-family: "Noto Color Emoji";
  --background: var(--raised);
  --border-size: 0;
  --button-hover-background: var(--hover);
  --button-active-background: var(--line);
  --category-font-color: var(--ink-soft);
  --indicator-color: var(--accent);
  --input-border-color: var(--line);
  --input-border-radius: 6px;
  --input-font-color: var(--ink);
  --input-font-size: 14px;
  --input-placeholder-color: var(--ink-soft);
  --outline-color: var(--accent);
`;

export default function EmojiPicker({ onPick }: { onPick: (emoji: string) => void }) {
  const place = useRef<HTMLDivElement>(null);
  const theme = useAtomValue(resolvedThemeAtom);
  const pick = useEffectEvent(onPick);
  useEffect(() => {
    const picker = new Picker({ locale: "zh", dataSource, i18n, emojiVersion: EMOJI_VERSION });
    picker.className = theme;
    picker.style.cssText = STYLE;
    picker.addEventListener("emoji-click", ({ detail }) => detail.unicode && pick(detail.unicode));
    place.current?.append(picker);
    return () => picker.remove();
  }, [theme]);
  return <div ref={place} className="h-full" />;
}
