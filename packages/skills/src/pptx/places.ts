// Where shapes stand on a page, and which part of a place others leave free.
import { attribute, child, type Element, isElement } from "@velmora/documents/xml.ts";
import { type Chain, inheritedChild } from "../ppt-studio/draw-text.ts";
import type { Box } from "./style.ts";

const numbersOf = (element: Element | undefined, names: readonly string[]) =>
  names.map((name) => Number(attribute(element, name) ?? 0)) as [number, number];

/** In the file's own unit, also for shapes in groups. `chain` is the shape with those that it takes its place from. */
export function placeOf(chain: Chain): Box | undefined {
  const [shape] = chain;
  const frame =
    child(shape, "p:xfrm") ?? child(shape, "p:grpSpPr", "a:xfrm") ?? inheritedChild(chain, "p:spPr", "a:xfrm");
  if (!frame) return undefined;
  let [x, y] = numbersOf(child(frame, "a:off"), ["x", "y"]);
  let [w, h] = numbersOf(child(frame, "a:ext"), ["cx", "cy"]);
  for (let group = shape?.parentNode; isElement(group, "p:grpSp"); group = group.parentNode) {
    const outer = child(group, "p:grpSpPr", "a:xfrm");
    const [left, top] = numbersOf(child(outer, "a:off"), ["x", "y"]);
    const [innerLeft, innerTop] = numbersOf(child(outer, "a:chOff"), ["x", "y"]);
    const [width, height] = numbersOf(child(outer, "a:ext"), ["cx", "cy"]);
    const [innerWidth, innerHeight] = numbersOf(child(outer, "a:chExt"), ["cx", "cy"]);
    const [across, down] = [width / innerWidth || 1, height / innerHeight || 1];
    [x, y, w, h] = [left + (x - innerLeft) * across, top + (y - innerTop) * down, w * across, h * down];
  }
  return { x, y, w, h };
}

export const isSamePlace = (one: Box, other: Box) =>
  (["x", "y", "w", "h"] as const).every((side) => Math.abs(one[side] - other[side]) < 0.05);

/** How much of a box another one covers. */
export function shareOf(box: Box, { x, y, w, h }: Box): number {
  const across = Math.min(box.x + box.w, x + w) - Math.max(box.x, x);
  const down = Math.min(box.y + box.h, y + h) - Math.max(box.y, y);
  return across > 0 && down > 0 ? (across * down) / (box.w * box.h) : 0;
}

export function aroundAll(boxes: readonly Box[]): Box {
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))];
  const [right, bottom] = [Math.max(...boxes.map(({ x, w }) => x + w)), Math.max(...boxes.map(({ y, h }) => y + h))];
  return { x, y, w: right - x, h: bottom - y };
}

/** The largest part of a box that the others leave free, `gap` away from them. */
export function freePart(box: Box, others: readonly Box[], gap: number): Box {
  const [right, bottom] = [box.x + box.w, box.y + box.h];
  const taken = others.filter((other) => shareOf(box, other) > 0).sort((one, other) => one.y - other.y);
  let best = { ...box, w: 0, h: 0 };
  for (const x of [box.x, ...taken.map((other) => other.x + other.w + gap)]) {
    for (const end of [right, ...taken.map((other) => other.x - gap)]) {
      if (x < box.x || end > right || (end - x) * box.h <= best.w * best.h) continue;
      let y = box.y;
      // A little less than the gap, since numbers are rounded.
      const isAcross = (one: Box) => one.x - gap * 0.99 < end && one.x + one.w + gap * 0.99 > x;
      for (const other of [...taken.filter(isAcross), { y: bottom + gap, h: 0 }]) {
        const h = other.y - gap - y;
        if (h > 0 && (end - x) * h > best.w * best.h) best = { x, y, w: end - x, h };
        y = Math.max(y, other.y + other.h + gap);
      }
    }
  }
  return best.w > 0 ? best : box;
}

const mirror = (box: Box): Box => ({ ...box, x: -box.x - box.w });
const turn = ({ x, y, w, h }: Box): Box => ({ x: y, y: x, w: h, h: w });

/** How much a box can grow on a side before it meets another one, or leaves what it stands in. */
export function roomBeside(box: Box, others: readonly Box[], page: Box, side: "left" | "right" | "below"): number {
  if (side === "left") return roomBeside(mirror(box), others.map(mirror), mirror(page), "right");
  if (side === "below") return roomBeside(turn(box), others.map(turn), turn(page), "right");
  const ends = [page, ...others].flatMap((other) => {
    if (other.y >= box.y + box.h || other.y + other.h <= box.y) return [];
    if (shareOf(box, other) > 0.9) return other.x + other.w;
    return other.x >= box.x + box.w * 0.8 ? other.x : [];
  });
  return Math.max(0, Math.min(...ends) - box.x - box.w);
}
