// Where the card and the cursor stand, in pixels of the window.

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Placement {
  right: number;
  bottom: number;
  maxHeight: number;
}

const NARROW_WINDOW = 580;
const CORNER_BOTTOM = 96;
/** Just above the pet button. */
const LOWEST_BOTTOM = 80;
const GAP = 16;
const CLEARANCE = 8;
const LEAST_ROOM = 160;

/** In the corner, unless it would cover the target there. `extraBelow` counts as a part of the target. */
export function placeCompanionCard(
  target: Box | null,
  width: number,
  height: number,
  cardHeight = 280,
  extraBelow = 0,
): Placement {
  const isNarrow = width <= NARROW_WINDOW;
  const right = isNarrow ? 12 : 28;
  const corner = { right, bottom: CORNER_BOTTOM, maxHeight: Math.max(LEAST_ROOM, height - CORNER_BOTTOM - GAP) };
  if (!target) return corner;

  const targetBottom = Math.min(height, target.top + target.height + extraBelow);
  const cardWidth = Math.min(isNarrow ? 296 : 336, width - 24);
  const needed = Math.max(180, cardHeight);
  const overlaps =
    target.left + target.width + CLEARANCE > width - right - cardWidth &&
    target.left - CLEARANCE < width - right &&
    targetBottom + CLEARANCE > height - CORNER_BOTTOM - needed &&
    target.top - CLEARANCE < height - CORNER_BOTTOM;
  const above = Math.floor(target.top - 2 * GAP);
  const below = Math.floor(height - targetBottom - GAP - LOWEST_BOTTOM);
  if (!overlaps || below >= needed) return corner;
  if (above >= needed || (above >= below && above >= LEAST_ROOM)) {
    return { right, bottom: Math.ceil(height - target.top + GAP), maxHeight: Math.max(LEAST_ROOM, above) };
  }
  return below >= LEAST_ROOM ? { right, bottom: LOWEST_BOTTOM, maxHeight: below } : corner;
}

/** Nothing for a target that is scrolled out of the window. */
export function placeCompanionCursor(target: Box, width: number, height: number): { x: number; y: number } | null {
  if (target.top + target.height < 0 || target.top > height) return null;
  return {
    x: clampNumber(target.left + Math.min(target.width - 10, Math.max(16, 0.72 * target.width)), 12, width - 52),
    y: clampNumber(target.top + Math.min(target.height - 8, Math.max(12, 0.62 * target.height)), 56, height - 52),
  };
}

const clampNumber = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
