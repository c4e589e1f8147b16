// The system's functions for the browser's windows. All sizes and positions are in pixels of the screen.
import { setTimeout as pause } from "node:timers/promises";
import type { PanelKind, Rect } from "../host.ts";

export interface SystemWindows {
  /** The window whose title contains this text. 0 if there is none. */
  find(title: string): number;
  /** The window with the focus. 0 if there is none. */
  foreground(): number;
  activate(window: number): void;
  size(window: number): { width: number; height: number };
  /** Removes the window from the screen and from the system's bar. If it was minimised, it stays so for the browser. */
  hide(window: number, isMinimized?: boolean): Promise<void>;
  /** Shows the window without giving it the focus. A panel is put above all others, with its corner at `at`. */
  show(window: number, panel?: { at: { x: number; y: number } }): void;
  /** The window must be hidden. Returns false if the system refuses. */
  makePanel(window: number, kind: PanelKind): boolean;
  /** Makes only this area of the window visible. Must be repeated after each change of size. */
  cut(window: number, area: Rect, kind: PanelKind): void;
}

const LOOK_MS = 15;

/** Calls `ask` until it returns an answer or the time is up, since the system notices the browser's changes late. */
export async function waitFor<Answer>(ask: () => Answer | Promise<Answer>, limitMs: number): Promise<Answer> {
  const end = performance.now() + limitMs;
  for (;;) {
    const answer = await ask();
    if (answer || performance.now() > end) return answer;
    await pause(LOOK_MS);
  }
}
