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

  async function find(): Promise<void> {
    const mark = JSON.stringify(` ${randomUUID()}`);
    await page.run(`document.title += ${mark}`);
    id = await waitFor(() => system().find(JSON.parse(mark)), FIND_LIMIT_MS);
    if (id && shouldHide) void system().hide(id);
    await page.run(`document.title = document.title.replace(${mark}, "")`);
  }

  return (isHidden) => {
    if (isHidden === shouldHide) return;
    shouldHide = isHidden;
    if (id) return isHidden ? void system().hide(id) : system().show(id);
    if (!isHidden || isFinding) return;
    isFinding = true;
    find()
      .catch((error) => console.warn("[host] a window stays in the system's bar:", (error as Error).message))
      .finally(() => {
        isFinding = false;
      });
  };
}
