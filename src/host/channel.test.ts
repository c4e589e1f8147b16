import { AsyncLocalStorage } from "node:async_hooks";
import { expect, it } from "vitest";
import { createChannel } from "./channel.ts";
import type { Caller } from "./host.ts";

it("runs handlers outside the async context of whoever happens to be running", async () => {
  const run = new AsyncLocalStorage<string>();
  const channel = createChannel();
  channel.handle("test:context", async () => run.getStore());
  expect(await run.run("another run", () => channel.call({} as Caller, "test:context", []))).toBeUndefined();
});
