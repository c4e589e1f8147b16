import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { oneAtATime, oneAtATimeByKey } from "./one-at-a-time.ts";

test("runs jobs one after another, and gives each caller what became of its own", async () => {
  const inTurn = oneAtATime();
  const log: string[] = [];
  const job = (name: string, milliseconds: number) => async () => {
    log.push(`${name} begins`);
    await pause(milliseconds);
    log.push(`${name} ends`);
    if (name === "second") throw new Error("refused");
    return name;
  };

  const results = await Promise.allSettled([
    inTurn(job("first", 5)),
    inTurn(job("second", 1)),
    inTurn(job("third", 0)),
    inTurn(() => {
      throw new Error("at once");
    }),
    inTurn(() => "without waiting"),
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
  const inTurn = oneAtATimeByKey();
  const log: string[] = [];
  const held = Promise.withResolvers<void>();
  const slow = inTurn("a", () => held.promise).then(() => log.push("slow"));
  const next = inTurn("a", () => log.push("next"));
  await inTurn("b", () => log.push("other"));
  held.resolve();
  const late = inTurn("a", () => log.push("late"));
  await Promise.all([slow, next, late]);
  expect(log).toEqual(["other", "slow", "next", "late"]);
});
