// What the person may need of the window as it is now, so that no card of the guide covers it.
import { FLOATING } from "../../ui/focus-return.ts";
import { isInLayer } from "./inspection.ts";
import type { Box } from "./placement.ts";

const CONTROLS = "a[href], button, input, select, textarea, [contenteditable=true], [role^=menuitem], [role=option]";
const HEADERS = "header.drag-region";
const PANELS = "aside[aria-label]";
/** A view with controls at its foot marks what stands above them. */
const ABOVE_CONTROLS = ".above-controls";
const FORMS = "main form, main nav";
const RESULTS = '[aria-label="工作成果"]';
const CHAT_INPUT = '[data-input-mode="chat"]';

/** Less and less of the page, since a small window may have no room beside it all; but always the open lists and dialogs. */
export function* listNeededPlaces(target: Box | null): Generator<Box[]> {
  const pointedAt = target ? [target] : [];
  const open = [...pointedAt, ...findFloating().map(boxOf)];
  const feet = [...findShown(ABOVE_CONTROLS).map(boxBelow), ...findShown(CHAT_INPUT).map(boxOf)];
  const headers = findShown(HEADERS).map(boxOf);
  const [works, ...panels] = findShown(PANELS).map(boxOf);
  const page = [...open, ...feet, ...headers];
  const forms = findShown(FORMS).map(boxOf);
  if (works) yield [...page, ...panels, works, ...forms];
  if (works) yield [...page, ...panels, works];
  yield [...page, ...panels];
  yield page;
  yield [...open, ...feet];
  const controls = findShown(CONTROLS).map(boxOf);
  yield [...open, ...controls.filter((control) => feet.some((foot) => isWithin(control, foot)))];
  yield open;
}

/** What an answer has delivered last: one likes to open it at once. */
export const listResults = () => findShown(RESULTS).slice(-1).map(boxOf);

/** For a card that is called over a dialog. */
export function* listDialogControls(target: Box | null): Generator<Box[]> {
  const pointedAt = target ? [target] : [];
  const floating = findFloating();
  const controls = findShown(CONTROLS).filter((control) => floating.some((list) => list.contains(control)));
  yield [...pointedAt, ...controls.map(boxOf)];
  yield pointedAt;
  yield [];
}

/** The open lists and dialogs, without the guide's own. */
export const findFloating = () => findShown(FLOATING);

/** What lies behind a dialog is there, too: it counts as soon as the dialog is closed. */
function findShown(selector: string): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>(selector)].filter(
    (element) => element.checkVisibility({ visibilityProperty: true }) && !isInLayer(element),
  );
}

export function boxOf(element: Element): Box {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { left, top, width, height };
}

function boxBelow(element: Element): Box {
  const { left, bottom, width } = element.getBoundingClientRect();
  return { left, top: bottom, width, height: innerHeight - bottom };
}

const isWithin = (inner: Box, outer: Box) =>
  inner.left >= outer.left && inner.left < outer.left + outer.width && inner.top >= outer.top;
