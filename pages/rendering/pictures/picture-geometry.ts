// Where things lie in a picture that is being edited. The picture itself is never turned: only what is shown and
// delivered is.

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

/** Rotations are in degrees, clockwise, by quarter turns. */
export function turnedSize({ width, height }: Size, rotation: number): Size {
  return rotation % 180 === 0 ? { width, height } : { width: height, height: width };
}

/**
 * `shown` is given in shares of the turned picture's width and height, so that neither zoom nor pixel ratio comes into
 * it.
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
