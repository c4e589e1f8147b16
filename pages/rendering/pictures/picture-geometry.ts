// Positions in a picture that is being edited. The edited picture itself is never rotated, only its display and the
// result.

export interface Size {
  width: number;
  height: number;
}

export interface Point {
  x: number;
  y: number;
}

export type Area = Point & Size;

const MAX_SIDE = 4096;

export function workingSize({ width, height }: Size): Size {
  const factor = Math.min(MAX_SIDE / width, MAX_SIDE / height, 1);
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) };
}

/** Rotations are in degrees, clockwise, and multiples of 90. */
export function turnedSize({ width, height }: Size, rotation: number): Size {
  return rotation % 180 === 0 ? { width, height } : { width: height, height: width };
}

/**
 * `shown` is a point in the rotated picture, as fractions of its width and height, so that neither the zoom nor the
 * screen's resolution matters.
 */
export function pointInPicture(shown: Point, picture: Size, rotation: number): Point {
  let { x, y } = shown;
  for (let turned = 0; turned < rotation; turned += 90) [x, y] = [y, 1 - x];
  const within = (share: number) => Math.min(1, Math.max(0, share));
  return { x: within(x) * picture.width, y: within(y) * picture.height };
}

export function areaBetween(a: Point, b: Point): Area {
  return { x: Math.min(a.x, b.x), y: Math.min(a.y, b.y), width: Math.abs(a.x - b.x), height: Math.abs(a.y - b.y) };
}

export function isLargerThan(area: Area | null, pixels: number): area is Area {
  return area !== null && area.width > pixels && area.height > pixels;
}
