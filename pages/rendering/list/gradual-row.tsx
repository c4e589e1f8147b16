// Lets a long list open at once. Rows out of sight get their content afterwards, the nearest first, whenever the page has time.
import "./list.css";
import { type ComponentProps, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { EMPTY_ROW, restSoon } from "./resting-rows.ts";

interface GradualRowProps extends ComponentProps<"div"> {
  /** It has its content from the start. A change means nothing to a row that is there. */
  isUrgent: boolean;
}

export function GradualRow({ isUrgent, children, ...props }: GradualRowProps) {
  const [isDrawn, element] = useTurn(isUrgent);
  return (
    <div ref={element} data-empty-row={!isDrawn || undefined} {...props}>
      {isDrawn && children}
    </div>
  );
}

/** A part of a long row, or of any long page. Once it is drawn, it has no element of its own. */
export function GradualPart({ isUrgent, children }: { isUrgent: boolean; children: ReactNode }) {
  const [isDrawn, element] = useTurn(isUrgent);
  return isDrawn ? children : <div ref={element} data-empty-row />;
}

/** Whether to draw what belongs into the element, which is marked as an empty row until then. */
function useTurn(isUrgent: boolean): [isDrawn: boolean, element: RefObject<HTMLDivElement | null>] {
  const [isDrawn, setDrawn] = useState(isUrgent);
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const row = element.current;
    if (!row?.matches(EMPTY_ROW)) return;
    const box = row.closest(".message-list-rows > *");
    add(row, () => {
      flushSync(() => setDrawn(true));
      restSoon([box]);
    });
    goOn();
    return () => void waiting.delete(row);
  }, []);
  return [isDrawn, element];
}

/** Rows and parts without content. */
const waiting = new Map<Element, () => void>();
let newest: Element | undefined;
/** From top to bottom. The parts of a row come when that is drawn, which may be out of turn. */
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

/** For someone who goes there or looks into it. */
export function drawNow(row: Element): void {
  const draw = waiting.get(row);
  waiting.delete(row);
  draw?.();
}

/** One task draws at least a row, and no further one after this time. */
const TASK_MS = 30;
/** Even a busy page gets on with it. */
const LONGEST_WAIT_MS = 50;
/** So long after each letter nothing is drawn: it would hold up whoever is writing. */
const WRITING_MS = 500;
let isComing = false;
let wroteAt = Number.NEGATIVE_INFINITY;
globalThis.document?.addEventListener(
  "input",
  () => {
    wroteAt = performance.now();
  },
  { capture: true },
);

function goOn(): void {
  if (!isComing) requestIdleCallback(drawSome, { timeout: LONGEST_WAIT_MS });
  isComing = true;
}

function drawSome(): void {
  const pause = wroteAt + WRITING_MS - performance.now();
  if (pause > 0) return void setTimeout(drawSome, pause);
  isComing = false;
  const end = performance.now() + TASK_MS;
  do {
    const row = findNext();
    if (!row) return;
    drawNow(row);
  } while (performance.now() < end);
  goOn();
}

/** So many rows above and below the upper edge of the window are compared. */
const REACH = 20;

/** The row that is nearest to the window. In sight, the text there grows upwards and downwards. */
function findNext(): Element | undefined {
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
  return next;
}
