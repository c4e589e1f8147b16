// Stories are tests in the running program with a person who has just signed in. The stories of a file share one
// program. If one fails, the report describes the content of the window, and the next story starts a new program.
//
// If VELMORA_PICTURES contains a folder, each `moment` of a story saves pictures there, with the light and the dark
// theme and in two widths.
import { join } from "node:path";
import type { Page } from "playwright-core";
import { test } from "vitest";
import { type App, launchApp, signIn } from "../app/index.ts";
import { type Person, personAt } from "../app/person.ts";

const { VELMORA_PICTURES: PICTURES } = process.env;
const WIDTHS = [1035, 1280];

export const story = test
  .extend(
    "shared",
    { scope: "file" }, // biome-ignore lint/correctness/noEmptyPattern: Vitest reads the needed fixtures from the pattern
    ({}, { onCleanup }) => {
      const shared: { app?: App } = {};
      onCleanup(async () => shared.app?.[Symbol.asyncDispose]());
      return shared;
    },
  )
  .extend("app", async ({ shared, task }, { onCleanup }): Promise<App> => {
    const isNew = !shared.app;
    shared.app ??= await launchApp();
    const { app } = shared;
    onCleanup(async () => {
      if (task.result?.state !== "fail") return;
      await report(app, task.name);
      shared.app = undefined;
      await app[Symbol.asyncDispose]();
    });
    if (isNew) await signIn(app);
    return app;
  })
  .extend("lin", ({ app }): Person => personAt(app))
  .extend(
    "moment",
    ({ app }) =>
      (name: string) =>
        takePictures(app.page, name),
  );

// Starting and signing in have their own time limit. On a busy machine, they would use up that of the first story.
story.beforeEach(({ app }) => void app, 240_000);

export async function report(app: App, name: string): Promise<void> {
  const shown = await app.page.locator("body").ariaSnapshot().catch(String);
  console.error(
    `The window at the end of "${name}":\n${shown}\n\nThe end of the program's log:\n${app.log().slice(-3000)}`,
  );
}

/** At the end, the light theme and the wide window are restored. */
export async function takePictures(page: Page, name: string): Promise<void> {
  if (!PICTURES) return;
  const stem = join(PICTURES, name);
  const { height } = page.viewportSize()!;
  for (const look of ["dark", "light"]) {
    await page.evaluate(`document.documentElement.classList.toggle("dark", ${look === "dark"})`);
    for (const width of WIDTHS) {
      await page.setViewportSize({ width, height });
      await page.screenshot({ path: `${stem}-${look}-${width}.png`, animations: "disabled" });
    }
  }
}
