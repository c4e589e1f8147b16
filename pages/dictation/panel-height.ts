// Calculates the height of the dictation window for its text.

const MIN_TEXT = 34;
const MAX_TEXT = 260;
const GAP = 6;
const ROOM_TO_GROW = 8;
const MIN_WINDOW = 220;
const MAX_WINDOW = 540;
const SCREEN_MARGIN = 24;

export interface PanelMeasures {
  /** The height of the padding, the header and the hint bar. */
  around: number;
  text: number;
  screenHeight: number;
}

/** If `cap` isn't null, the text is taller than its maximum height, and scrolls. */
export function panelHeight({ around, text, screenHeight }: PanelMeasures): { height: number; cap: number | null } {
  const fixed = Math.ceil(around + 1);
  const natural = Math.ceil(Math.max(MIN_TEXT, text));
  const available = Math.max(MIN_WINDOW, Math.min(MAX_WINDOW, screenHeight - SCREEN_MARGIN));
  const cap = Math.min(MAX_TEXT, Math.max(MIN_TEXT, available - fixed - GAP));
  if (natural > cap) return { height: Math.ceil(fixed + cap + GAP), cap };
  return { height: fixed + natural + GAP + ROOM_TO_GROW, cap: null };
}
