import type { JournalStore } from "@velmora/dynamic-workflow/engine/journal.ts";
import { expect, test } from "vitest";
import { RunProgress } from "./run-progress.ts";

test("a step's long result says that it was cut off", () => {
  const step = { siteId: "s", ordinal: 0 };
  const actor = { siteId: "a", ordinal: 0 };
  const journal = {
    listEvents: () => [{ event: { type: "node-settled", instance: step }, sequence: 1 }],
    getNode: () => ({ ...step, actorSiteId: "a", actorOrdinal: 0, status: "completed", result: "长".repeat(500) }),
    listActors: () => [actor],
    getRun: () => undefined,
  } as unknown as JournalStore;
  const [only] = new RunProgress(journal, "r").read().actors;
  expect(only?.latest?.summary).toMatch(/^"长{199}…（未完，共 502 字）$/);
});
