// The steps of a test, as an agent writes them in JSON. Each waits until it can be done or its time is up.
import type { Page } from "playwright-core";
import * as z from "zod/mini";

const target = z.string();

export const testStep = z.discriminatedUnion("op", [
  z.strictObject({ op: z.enum(["click", "see", "gone"]), target }),
  z.strictObject({ op: z.enum(["fill", "select", "press"]), target, value: z.string() }),
  z.strictObject({ op: z.literal("reload") }),
]);

export function takeStep(page: Page, step: z.output<typeof testStep>): Promise<unknown> {
  if (step.op === "reload") return page.reload();
  const found = page.locator(step.target);
  switch (step.op) {
    case "click":
      return found.click();
    case "fill":
      return found.fill(step.value);
    case "select":
      return found.selectOption(step.value);
    case "press":
      return found.press(step.value);
    case "see":
    case "gone":
      return found
        .locator("visible=true")
        .first()
        .waitFor({ state: step.op === "see" ? "attached" : "detached" });
  }
}
