// Takes a minimised window out of the system's bar too, which the browser cannot do.
import { randomUUID } from "node:crypto";
import type { Page } from "../host.ts";
import { type SystemWindows, waitFor } from "./system-windows.ts";

export type Conceal = (isHidden: boolean) => void;

const FIND_LIMIT_MS = 2000;

export function createConcealer(system: () => SystemWindows, page: Page): Conceal {
  let id = 0;
  let isFinding = false;
  let shouldHide = false;
  page.on("gone", () => {
    id = 0;
  });
  // It has come back in a new browser, behind the person's back.
  page.on("loaded", () => {
    if (shouldHide && !id) void find();
  });

  async function find(): Promise<void> {
    if (isFinding) return;
    isFinding = true;
    try {
      const mark = JSON.stringify(` ${randomUUID()}`);
      await page.run(`document.title += ${mark}`);
      id = await waitFor(() => system().find(JSON.parse(mark)), FIND_LIMIT_MS);
      if (id && shouldHide) void system().hide(id, true);
      await page.run(`document.title = document.title.replace(${mark}, "")`);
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
