// Lists the areas of the window that the person may need, so that the guide's cards don't cover them.
import { FLOATING } from "../../ui/focus-return.ts";
import { isInLayer } from "./inspection.ts";
import type { Box } from "./placement.ts";

const CONTROLS = "a[href], button, input, select, textarea, [contenteditable=true], [role^=menuitem], [role=option]";
const HEADERS = "header.drag-region";
const PANELS = "aside[aria-label]";
const PANEL_CONTROLS = "aside[aria-label] > footer";
/** Marks the area above the controls at the bottom of a view. */
const ABOVE_CONTROLS = ".above-controls";
const FORMS = "main form, main nav";
const GREETING = "[data-greeting]";
/** The menu's distance from the right edge of the window, and some space on its left. */
const BESIDE_MENU = 48;
const RESULTS = '[aria-label="工作成果"]';
const CHAT_INPUT = '[data-input-mode="chat"]';
const CONVERSATION = "[role=log]";
const MESSAGE = "[data-message-role]";
/** In a smaller window, a card would cover most of an answer, so it is placed above the session list instead. */
const SMALL_WINDOW = { width: 1000, height: 820 };
/** The least width for a card between the session list and the messages. */
const CARD_ROOM = 264;

/**
 * Each list contains fewer areas than the previous one, because a small window may not have enough space next to all of
 * them. Open lists and dialogs are always included, and so is the bottom of a view, where the agent asks its questions.
 */
export function* listNeededPlaces(target: Box | null): Generator<Box[]> {
  const pointedAt = target ? [target] : [];
  const open = [...pointedAt, ...findFloating().map(boxOf)];
  const feet = findFeet();
  const headers = findShown(HEADERS).map(boxOf);
  const [sessions, ...panels] = findShown(PANELS).map(boxOf);
  const page = [...open, ...feet, ...headers];
  const forms = findShown(FORMS).map(boxOf);
  const messages = listMessages();
  if (messages.length > 0) yield [...page, ...panels, ...messages];
  if (sessions) yield [...page, ...panels, sessions, ...forms];
  if (sessions) yield [...page, ...panels, sessions];
  yield [...page, ...panels];
  yield page;
  yield [...open, ...feet];
}

const findFeet = () => [...findShown(ABOVE_CONTROLS).map(boxBelow), ...findShown(CHAT_INPUT).map(boxOf)];

/**
 * For the menu, which is placed above its button and closes with the next click. It doesn't cover the bottom and the
 * header of the view. If it opens automatically, it doesn't cover the greeting and everything below it either.
 */
export function* listMenuPlaces(menuWidth: number, isCalled: boolean): Generator<Box[]> {
  const elsewhere = { left: 0, top: 0, width: innerWidth - menuWidth - BESIDE_MENU, height: innerHeight };
  const greetings = isCalled
    ? []
    : findShown(GREETING).map((greeting) => ({ ...boxOf(greeting), height: innerHeight }));
  const places = [
    elsewhere,
    ...findFloating().map(boxOf),
    ...findFeet(),
    ...findShown(HEADERS).map(boxOf),
    ...greetings,
  ];
  yield [...places, ...findShown(FORMS).map(boxOf)];
  yield places;
}

/** Returns the message areas of the conversations if the window is small. */
export function listMessages(): Box[] {
  if (innerWidth >= SMALL_WINDOW.width && innerHeight >= SMALL_WINDOW.height) return [];
  return findShown(CONVERSATION).flatMap((conversation) => {
    const message = conversation.querySelector(MESSAGE);
    if (!message) return [];
    const whole = boxOf(conversation);
    const { left, width } = boxOf(message);
    const start = left - whole.left < CARD_ROOM ? whole.left : left;
    return { ...whole, left: start, width: left + width - start };
  });
}

/** Returns the latest results of an answer, which the person may want to open, and the controls below the session list. */
export const listWishedPlaces = () => [...findShown(RESULTS).slice(-1), ...findShown(PANEL_CONTROLS)].map(boxOf);

/** The areas for a card that the person has opened above a question or a dialog. It only avoids their controls. */
export function* listNeededControls(target: Box | null): Generator<Box[]> {
  const pointedAt = target ? [target] : [];
  const floating = findFloating();
  const open = [...pointedAt, ...floating.map(boxOf)];
  const controls = findShown(CONTROLS);
  const feet = findFeet();
  yield [...open, ...controls.map(boxOf).filter((control) => feet.some((foot) => isWithin(control, foot)))];
  yield open;
  const inFloating = controls.filter((control) => floating.some((list) => list.contains(control)));
  yield [...pointedAt, ...inFloating.map(boxOf)];
  yield pointedAt;
  yield [];
}

/** The open lists and dialogs, except those of the guide. */
export const findFloating = () => findShown(FLOATING);

/** Includes elements behind a dialog, because the dialog may be closed at any time. */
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
