// Where a dragged row is inserted in its list.

export type DropSide = "before" | "after";

/** In the middle of a row the side doesn't change, so that the mark doesn't flicker. */
export function dropSideAt(fraction: number, current: DropSide | null): DropSide {
  if (fraction < 0.35) return "before";
  if (fraction > 0.65) return "after";
  return current ?? (fraction < 0.5 ? "before" : "after");
}

/** Returns the same list if nothing moves. */
export function moveBeside(ids: string[], dragged: string, target: string, side: DropSide): string[] {
  if (dragged === target || !ids.includes(dragged) || !ids.includes(target)) return ids;
  const others = ids.filter((id) => id !== dragged);
  return others.toSpliced(others.indexOf(target) + (side === "after" ? 1 : 0), 0, dragged);
}
