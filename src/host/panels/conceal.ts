// Removes a minimised window from the system's bar, which the browser can't do.
import { randomUUID } from "node:crypto";
import type { Page } from "../host.ts";
import { type SystemWindows, waitFor } from "./system-windows.ts";

export type Conceal = (isHidden: boolean) => void;

const FIND_LIMIT_MS = 2000;

/**
 * The browser's window with this page. It is found by giving it a unique title for a moment. 0 if it can't be found.
 */
export async function findSystemWindow(
  system: SystemWindows,
  page: Page,
  onFound = (_window: number) => {},
): Promise<number> {
  const mark = JSON.stringify(` ${randomUUID()}`);
  await page.run(`document.title += ${mark}`);
  const window = await waitFor(() => system.find(JSON.parse(mark)), FIND_LIMIT_MS);
  onFound(window);
  await page.run(`document.title = document.title.replace(${mark}, "")`);
  return window;
}

export function createConcealer(system: () => SystemWindows, page: Page): Conceal {
  let id = 0;
  let isFinding = false;
  let shouldHide = false;
  page.on("gone", () => {
    id = 0;
  });
  // The page was loaded again in a new browser, whose window is visible, so it is hidden again.
  page.on("loaded", () => {
    if (shouldHide && !id) void find();
  });

  async function find(): Promise<void> {
    if (isFinding) return;
    isFinding = true;
    try {
      await findSystemWindow(system(), page, (found) => {
        id = found;
        if (id && shouldHide) void system().hide(id, true);
      });
    } catch (error) {
      console.warn("[host] a window stays in the system's bar:", (error as Error).message);
    } finally {
      isFinding = false;
    }
  }

  return (isHidden) => {
    if (isHidden === shouldHide) return;
    shouldHide = isHidden;
    if (id) return isHidden ? void system().hide(id, true) : system().show(id);
    if (isHidden) void find();
  };
}
