// Lets a long list open at once. Rows out of sight get their content afterwards, the nearest first, whenever the page has time.
import { type ComponentProps, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { EMPTY_ROW, restSoon } from "./resting-rows.ts";

interface GradualRowProps extends ComponentProps<"div"> {
  /** It has its content from the start. A change means nothing to a row that is there. */
  isUrgent: boolean;
}

export function GradualRow({ isUrgent, children, ...props }: GradualRowProps) {
  const [isDrawn, setDrawn] = useState(isUrgent);
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const row = element.current;
    if (!row?.matches(EMPTY_ROW)) return;
    waiting.set(row, () => {
      flushSync(() => setDrawn(true));
      restSoon([row.closest(".message-list-rows > *")]);
    });
    goOn();
    return () => void waiting.delete(row);
  }, []);
  return (
    <div ref={element} data-empty-row={!isDrawn || undefined} {...props}>
      {isDrawn && children}
    </div>
  );
}

/** Rows without content, from top to bottom. */
const waiting = new Map<Element, () => void>();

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
