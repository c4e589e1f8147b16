// A window of the browser as the system sees it, and what can be changed of it from outside. All counts in the screen's pixels.
import { setTimeout as pause } from "node:timers/promises";
import type { PanelKind, Rect } from "../host.ts";

export interface SystemWindows {
  /** The window whose title holds this text; 0 when there is none. */
  find(title: string): number;
  /** The window that gets the keys; 0 when there is none. */
  foreground(): number;
  activate(window: number): void;
  size(window: number): { width: number; height: number };
  /** Gone from the screen and from the system's bar. One that was minimised stays so for its browser. */
  hide(window: number, isMinimized?: boolean): Promise<void>;
  /** Shows it without giving it the focus. A panel comes to lie above all others, with its corner at `at`. */
  show(window: number, panel?: { at: { x: number; y: number } }): void;
  /** For a hidden window. False when the system has refused. */
  makePanel(window: number, kind: PanelKind): boolean;
  /** Nothing of the window outside this area is seen. The browser undoes it at each change of size. */
  cut(window: number, area: Rect, kind: PanelKind): void;
}

const LOOK_MS = 15;

/**
 * Repeats the question until there is an answer, or the time is over: the system learns of the browser's changes with a
 * delay.
 */
export async function waitFor<Answer>(ask: () => Answer | Promise<Answer>, limitMs: number): Promise<Answer> {
  const end = performance.now() + limitMs;
  for (;;) {
    const answer = await ask();
    if (answer || performance.now() > end) return answer;
    await pause(LOOK_MS);
  }
}
