// Places a card of the guide where it doesn't cover anything that the person needs, and moves it when the page changes.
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
import {
  listMenuPlaces,
  listMessages,
  listNeededControls,
  listNeededPlaces,
  listWishedPlaces,
} from "./needed-places.ts";
import { followPage } from "./page-watch.ts";
import { type Box, placeCard } from "./placement.ts";

/** Notices are moved aside for a card. */
const BESIDE_GUIDE = "--beside-guide";

/**
 * If there isn't enough space next to an open dialog or a question, the card is hidden until that is closed or the
 * person calls it.
 */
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
    // The height of the content doesn't depend on the position, so measuring and placing can't cause an endless loop.
    const size = { width: card.offsetWidth, height: card.scrollHeight };
    const window = { width: innerWidth, height: innerHeight };
    const places = isMenu ? listMenuPlaces(size.width, guide.state.menuCalls > 0) : listNeededPlaces(target);
    const clear = placeCard(size, window, places, isMenu ? [] : listWishedPlaces());
    guide.noteRoom(clear !== undefined);
    const place = clear ?? (guide.state.isCalled && placeCard(size, window, listNeededControls(target)));
    if (place) document.body.style.setProperty(BESIDE_GUIDE, `${place.right + size.width + 30}px`);
    const next = place || { visibility: "hidden" as const };
    setStyle((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next));
  });
  // Runs after each render, because the texts of the card change.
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
