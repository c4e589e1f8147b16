import { expect, test } from "vitest";
import { createFakeHost } from "../../host/fake/fake-host.ts";
import { companionHandlers } from "./companion.ts";
import { registerHandlers } from "./handlers.ts";
import { createTestContext } from "./test-context.ts";

test("only the main window may ask the guide", async () => {
  const host = createFakeHost();
  const main = host.windows.first();
  const other = await host.windows.create({ url: "/index.html", width: 1, height: 1 });
  registerHandlers(host.channel, companionHandlers(createTestContext(host, {}, () => main)));

  await expect(host.callFrom(other, "companion:catalog")).rejects.toThrow("不受信任的页面");
  await expect(host.callFrom(other, "companion:agent-turn", {})).rejects.toThrow("不受信任的页面");
  expect(await host.callFrom(main, "companion:catalog")).toEqual({ identity: null, tutorials: [] });
});
