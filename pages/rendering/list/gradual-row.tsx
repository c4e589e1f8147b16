// Lets a long list open immediately. Rows outside of the visible area are rendered later, the nearest ones first, when
// the page has time.
import "./list.css";
import { type ComponentProps, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { EMPTY_ROW, skipSoon } from "./skipped-rows.ts";

interface GradualRowProps extends ComponentProps<"div"> {
  /** The row is rendered immediately. Only the first value counts. */
  isUrgent: boolean;
}

export function GradualRow({ isUrgent, children, ...props }: GradualRowProps) {
  const [isDrawn, element] = useTurn<HTMLDivElement>(isUrgent);
  return (
    <div ref={element} data-empty-row={!isDrawn || undefined} {...props}>
      {isDrawn && children}
    </div>
  );
}

interface GradualPartProps {
  isUrgent: boolean;
  /** Whether the part consists of table rows. */
  isTableRow?: boolean;
  children: ReactNode;
}

/** A part of a long row or page. Once it is rendered, there is no extra element around it. */
export function GradualPart({ isUrgent, isTableRow, children }: GradualPartProps) {
  const [isDrawn, element] = useTurn<HTMLDivElement & HTMLTableRowElement>(isUrgent);
  const Gap = isTableRow ? "tr" : "div";
  return isDrawn ? children : <Gap ref={element} data-empty-row />;
}

/** Tells whether the content may be rendered. Until then, the element is marked as an empty row. */
function useTurn<Empty extends HTMLElement>(isUrgent: boolean): [isDrawn: boolean, element: RefObject<Empty | null>] {
  const [isDrawn, setDrawn] = useState(isUrgent);
  const element = useRef<Empty>(null);
  useEffect(() => {
    const row = element.current;
    if (!row?.matches(EMPTY_ROW)) return;
    add(row, () => setDrawn(true));
    goOn();
    return () => void waiting.delete(row);
  }, []);
  return [isDrawn, element];
}

/** The rows and parts that aren't rendered yet. */
const waiting = new Map<Element, () => void>();
let newest: Element | undefined;
/**
 * Whether `waiting` is ordered from top to bottom. The parts of a row are added when the row is rendered, which may
 * break the order.
 */
let isOrdered = true;

function add(row: Element, draw: () => void): void {
  isOrdered &&= waiting.size === 0 || (waiting.has(newest!) && isBefore(newest!, row));
  newest = row;
  waiting.set(row, draw);
}

function isBefore(a: Element, b: Element): boolean {
  return (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING) > 0;
}

function putInOrder(): void {
  const rows = [...waiting].sort(([a], [b]) => (isBefore(a, b) ? -1 : 1));
  waiting.clear();
  for (const [row, draw] of rows) waiting.set(row, draw);
  newest = rows.at(-1)?.[0];
  isOrdered = true;
}

export const hasEmptyRows = () => waiting.size > 0;

/** Renders a row immediately, because something scrolls to it or reads its content. */
export const drawNow = (row: Element): void => drawTogether([row]);

/** Renders all rows and parts in this element. Those that a long row has are only there after it was rendered. */
export function drawAll(around: Element): void {
  let rows: Element[];
  do {
    rows = [...around.querySelectorAll(EMPTY_ROW)];
    drawTogether(rows);
  } while (rows.some((row) => !around.contains(row) || !row.matches(EMPTY_ROW)));
}

/** One by one, the browser would lay out the whole list again for each row. */
function drawTogether(rows: readonly Element[]): void {
  const draws = rows.flatMap((row) => waiting.get(row) ?? []);
  if (draws.length === 0) return;
  const boxes = new Set(rows.map((row) => row.closest(".message-list-rows > *")));
  for (const row of rows) waiting.delete(row);
  flushSync(() => {
    for (const draw of draws) draw();
  });
  skipSoon([...boxes]);
}

/** Each task renders at least one row, and doesn't begin another one after this time. */
const TASK_MS = 15;
/** The longest delay on a busy page, for rows near the visible area and for all others. */
const LONGEST_WAIT_MS = { near: 50, far: 1000 };
/** The distance that counts as near, as a share of the window's height. */
const NEAR = 0.5;
/**
 * After typing or scrolling, only rows near the visible area are rendered for this time, so that the page reacts
 * quickly.
 */
const BUSY_MS = 500;
let busyUntil = 0;
for (const sign of ["input", "keydown", "wheel", "touchmove"]) {
  globalThis.document?.addEventListener(
    sign,
    () => {
      busyUntil = performance.now() + BUSY_MS;
    },
    { capture: true, passive: true },
  );
}

let coming = 0;
function goOn(place: keyof typeof LONGEST_WAIT_MS = "near"): void {
  cancelIdleCallback(coming);
  coming = requestIdleCallback(drawSome, { timeout: LONGEST_WAIT_MS[place] });
}

function drawSome(): void {
  const end = performance.now() + TASK_MS;
  do {
    const next = findNext();
    if (!next) return;
    const isNear = next.distance <= innerHeight * NEAR;
    // Checks again soon, because scrolling may bring other rows near the visible area.
    if (!isNear && performance.now() < busyUntil) return void setTimeout(goOn, LONGEST_WAIT_MS.near);
    drawNow(next.row);
    goOn(isNear ? "near" : "far");
  } while (performance.now() < end);
}

/** How many rows above and below the window's upper edge are compared. */
const REACH = 20;

/** Returns the waiting row that is nearest to the visible area. */
function findNext(): { row: Element; distance: number } | undefined {
  if (!isOrdered) putInOrder();
  const rows = [...waiting.keys()];
  let [low, high] = [0, rows.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (rows[middle]!.getBoundingClientRect().bottom > 0) high = middle;
    else low = middle + 1;
  }
  let [next, nearest] = [rows[low], Number.POSITIVE_INFINITY];
  for (const row of rows.slice(Math.max(0, low - REACH), low + REACH)) {
    const { top, bottom } = row.getBoundingClientRect();
    const isAlone = [row.previousElementSibling, row.nextElementSibling].every((other) => !other || waiting.has(other));
    const distance = Math.max(0, top - innerHeight, -bottom) + (isAlone ? 1 : 0);
    if (distance < nearest) [next, nearest] = [row, distance];
  }
  return next && { row: next, distance: nearest };
}
