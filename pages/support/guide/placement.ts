// Calculates the positions of the cards and the cursor, in pixels of the window.

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export type Size = Pick<Box, "width" | "height">;

export interface Placement {
  right: number;
  bottom: number;
  maxHeight: number;
}

/**
 * The distances from the right edge of the window, from its bottom edge (with the pet button), and from areas that must
 * not be covered.
 */
const [SIDE, CORNER_BOTTOM, GAP] = [28, 96, 12];
const LEAST_HEIGHT = 160;

/**
 * Places a card as near to the bottom right corner as possible. It uses the first list of `keepClear` with enough space
 * for the card, and returns undefined if there is none. The boxes in `wished` aren't covered either, if the card can
 * keep its whole height.
 */
export function placeCard(
  card: Size,
  window: Size,
  keepClear: Iterable<Box[]>,
  wished: Box[] = [],
): Placement | undefined {
  for (const boxes of keepClear) {
    const place =
      findRoom(card, window, [...boxes, ...wished], card.height) ??
      findRoom(card, window, boxes, Math.min(LEAST_HEIGHT, card.height));
    if (place) return place;
  }
}

function findRoom(card: Size, window: Size, boxes: Box[], least: number): Placement | undefined {
  const side = Math.min(SIDE, (window.width - card.width) / 2);
  const ends = [window.width - side, ...boxes.map(({ left }) => left - GAP)];
  const feet = [window.height - CORNER_BOTTOM, ...boxes.map(({ top }) => top - GAP)];
  const places = ends.flatMap((end) => {
    if (end > ends[0]! || end - card.width < Math.min(side, GAP)) return [];
    const inColumn = boxes.filter(({ left, width }) => left < end + GAP && left + width > end - card.width - GAP);
    return feet.flatMap((foot) => {
      const above = inColumn.filter(({ top }) => top < foot + GAP);
      const ceiling = Math.max(GAP, ...above.map(({ top, height }) => top + height + GAP));
      const room = Math.floor(foot - ceiling);
      if (foot > feet[0]! || room < least) return [];
      const missing = Math.max(0, card.height - room);
      const way = ends[0]! - end + feet[0]! - foot;
      const place = { right: Math.round(window.width - end), bottom: Math.ceil(window.height - foot), maxHeight: room };
      return [{ place, missing, way }];
    });
  });
  return places.sort((a, b) => a.missing - b.missing || a.way - b.way)[0]?.place;
}

export const overlaps = (one: Box, other: Box) =>
  one.left < other.left + other.width &&
  other.left < one.left + one.width &&
  one.top < other.top + other.height &&
  other.top < one.top + one.height;

/** Returns null if the target is scrolled out of the window. */
export function placeCompanionCursor(target: Box, width: number, height: number): { x: number; y: number } | null {
  if (target.top + target.height < 0 || target.top > height) return null;
  return {
    x: clampNumber(target.left + Math.min(target.width - 10, Math.max(16, 0.72 * target.width)), 12, width - 52),
    y: clampNumber(target.top + Math.min(target.height - 8, Math.max(12, 0.62 * target.height)), 56, height - 52),
  };
}

const clampNumber = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
