import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { oneAtATime, oneAtATimeByKey } from "./one-at-a-time.ts";

test("runs jobs one after another, and gives each caller what became of its own", async () => {
  const inOrder = oneAtATime();
  const log: string[] = [];
  const job = (name: string, milliseconds: number) => async () => {
    log.push(`${name} begins`);
    await pause(milliseconds);
    log.push(`${name} ends`);
    if (name === "second") throw new Error("refused");
    return name;
  };

  const results = await Promise.allSettled([
    inOrder(job("first", 5)),
    inOrder(job("second", 1)),
    inOrder(job("third", 0)),
    inOrder(() => {
      throw new Error("at once");
    }),
    inOrder(() => "without waiting"),
  ]);

  expect(log).toEqual(["first", "second", "third"].flatMap((name) => [`${name} begins`, `${name} ends`]));
  expect(results.map((result) => (result.status === "fulfilled" ? result.value : result.reason.message))).toEqual([
    "first",
    "refused",
    "third",
    "at once",
    "without waiting",
  ]);
});

test("lets jobs with another key go ahead, and tells the caller of the end before the next job begins", async () => {
  const inOrder = oneAtATimeByKey();
  const log: string[] = [];
  const held = Promise.withResolvers<void>();
  const slow = inOrder("a", () => held.promise).then(() => log.push("slow"));
  const next = inOrder("a", () => log.push("next"));
  await inOrder("b", () => log.push("other"));
  held.resolve();
  const late = inOrder("a", () => log.push("late"));
  await Promise.all([slow, next, late]);
  expect(log).toEqual(["other", "slow", "next", "late"]);
});
