// A story is a test in the running program, with a person who has just signed in. The stories of a file share one program.
// When one fails, the report says what the window showed.
import { test } from "vitest";
import { type App, launchApp, signIn } from "../app/index.ts";
import { type Person, personAt } from "../app/person.ts";

export const story = test
  .extend(
    "app",
    { scope: "file" }, // biome-ignore lint/correctness/noEmptyPattern: Vitest reads the needed fixtures from the pattern
    async ({}, { onCleanup }): Promise<App> => {
      const app = await launchApp();
      onCleanup(() => app[Symbol.asyncDispose]());
      await signIn(app);
      return app;
    },
  )
  .extend("lin", { scope: "file" }, ({ app }): Person => personAt(app))
  .extend("report", { auto: true }, ({ app, task }, { onCleanup }) => {
    onCleanup(async () => {
      if (task.result?.state !== "fail") return;
      const shown = await app.page.locator("body").ariaSnapshot().catch(String);
      console.error(
        `The window at the end of "${task.name}":\n${shown}\n\nThe program's last words:\n${app.log().slice(-3000)}`,
      );
    });
  });
