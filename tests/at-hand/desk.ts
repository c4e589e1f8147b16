// Starts the program on a screen, next to another application that records its key presses.
import { chromium, type Page } from "playwright-core";
import { expect, vi } from "vitest";
import { findBrowser } from "../../src/host/browser/find.ts";
import type { App } from "../app/index.ts";
import type { Screen } from "../app/screen.ts";
import { giveRealFocus } from "../program.ts";

export const OTHER_TITLE = "Another application";

export async function openOtherApplication(screen: Screen) {
  const browser = await chromium.launch({
    executablePath: findBrowser()!,
    headless: false,
    env: { ...process.env, ...screen.env },
    args: ["--window-position=20,500", "--window-size=500,300"],
  });
  const page = await browser.newPage({ viewport: null });
  await page.setContent(
    `<title>${OTHER_TITLE}</title><script>keys = []; onkeydown = (event) => keys.push(event.code)</script>`,
  );
  // The search fails until the window is there, and also if another one closes meanwhile.
  const id = await vi.waitFor(() => screen.xdotool("search", "--onlyvisible", "--name", OTHER_TITLE), 15_000);
  // Otherwise the keys would go to its address bar.
  await page.bringToFront();
  await giveRealFocus(page);
  return {
    /** The browser focuses its page a little later, and key presses before that are lost. */
    focus: () =>
      expect
        .poll(async () => {
          await screen.xdotool("windowactivate", "--sync", id);
          return page.evaluate("document.hasFocus()");
        })
        .toBe(true),
    keys: () => page.evaluate<string[]>("keys"),
    [Symbol.asyncDispose]: () => browser.close(),
  };
}

/** Waits for a window of this kind, and returns its page. */
export async function pageOfKind(app: App, kind: string | null): Promise<Page> {
  const isIt = (page: Page) =>
    !page.isClosed() && page.url().includes("/index.html") && new URL(page.url()).searchParams.get("window") === kind;
  const limit = Date.now() + 30_000;
  for (;;) {
    const page = app.page.context().pages().find(isIt);
    if (page) return page;
    if (Date.now() > limit) throw new Error(`There is no window of the kind ${kind}.\n${app.log()}`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}
