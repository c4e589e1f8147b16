import { AsyncLocalStorage } from "node:async_hooks";
import { setTimeout } from "node:timers/promises";
import { expect, it } from "vitest";
import { createChannel } from "./channel.ts";
import type { Caller } from "./host.ts";

it("runs handlers outside the async context of whoever happens to be running", async () => {
  const run = new AsyncLocalStorage<string>();
  const channel = createChannel();
  channel.handle("test:context", async () => run.getStore());
  expect(await run.run("another run", () => channel.call({} as Caller, "test:context", []))).toBeUndefined();
});

it("hands a long list on in parts, so that other work goes on meanwhile", async () => {
  const channel = createChannel();
  channel.handle("test:list", async function* () {
    for (let item = 0; item < 6; item++) {
      yield item;
      await setTimeout(6);
    }
  });
  const parts: unknown[][] = [];
  const last = await channel.call({} as Caller, "test:list", [], (items) => parts.push(items));
  expect([...parts, last].flat()).toEqual([0, 1, 2, 3, 4, 5]);
  expect(parts.length).toBeGreaterThan(0);
  expect(await channel.call({} as Caller, "test:list", [])).toEqual([0, 1, 2, 3, 4, 5]);
});
