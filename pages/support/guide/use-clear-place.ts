// Keeps a card of the guide off whatever the person needs, and follows when the page changes.
import {
  type CSSProperties,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { Companion } from "./companion.ts";
import { listMenuPlaces, listMessages, listNeededControls, listNeededPlaces, listResults } from "./needed-places.ts";
import { followPage } from "./page-watch.ts";
import { type Box, placeCard } from "./placement.ts";

/** Notices step aside for a card. */
const BESIDE_GUIDE = "--beside-guide";

/** Where an open dialog or a question leaves no room, the card hides until that is closed or the person calls it. */
export function useClearPlace<T extends HTMLElement>(
  guide: Companion,
  target: Box | null = null,
  isMenu = false,
): { ref: RefObject<T | null>; style: CSSProperties } {
  const ref = useRef<T>(null);
  const [style, setStyle] = useState<CSSProperties>({});
  const update = useEffectEvent(() => {
    const card = ref.current;
    if (!card) return;
    card.toggleAttribute("data-narrow", !isMenu && listMessages().length > 0);
    // Its content is measured, which no place changes; so measuring and placing cannot feed each other.
    const size = { width: card.offsetWidth, height: card.scrollHeight };
    const window = { width: innerWidth, height: innerHeight };
    const places = isMenu ? listMenuPlaces(guide.state.menuCalls > 0) : listNeededPlaces(target);
    const clear = placeCard(size, window, places, isMenu ? [] : listResults());
    guide.noteRoom(clear !== undefined);
    const place = clear ?? (guide.state.isCalled && placeCard(size, window, listNeededControls(target)));
    if (place) document.body.style.setProperty(BESIDE_GUIDE, `${place.right + size.width + 30}px`);
    const next = place || { visibility: "hidden" as const };
    setStyle((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next));
  });
  // After each drawing, since its texts change.
  useLayoutEffect(() => update());
  useEffect(() => followPage(() => update()), []);
  useEffect(
    () => () => {
      document.body.style.removeProperty(BESIDE_GUIDE);
      guide.noteRoom(true);
    },
    [guide],
  );
  return { ref, style };
}
