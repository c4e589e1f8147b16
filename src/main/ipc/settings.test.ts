import { rmSync, writeFileSync } from "node:fs";
import { createDefaultSettings } from "@velmora/shared/types/settings.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeHost } from "../../host/fake/fake-host.ts";
import { useTestDataRoot } from "../lib/storage/test-data-root.ts";
import { registerHandlers } from "./handlers.ts";
import { settingsHandlers } from "./settings.ts";

let data: ReturnType<typeof useTestDataRoot>;
beforeEach(() => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  vi.spyOn(console, "error").mockImplementation(() => {});
  data = useTestDataRoot();
});
afterEach(() => {
  vi.restoreAllMocks();
  data.remove();
});

test("a page changes a setting and reads it back; a failed write reaches it as a text", async () => {
  const host = createFakeHost();
  registerHandlers(host.channel, settingsHandlers);
  const expected = { ...createDefaultSettings(), themeMode: "dark" };
  await host.call("settings:update", { agentWorkspaceId: "one" });
  expect(await host.call("settings:update", { themeMode: "dark", agentWorkspaceId: undefined })).toEqual(expected);
  expect(await host.call("settings:get")).toEqual(expected);

  rmSync(data.root, { recursive: true });
  writeFileSync(data.root, "");
  await expect(host.call("settings:update", { themeMode: "light" })).rejects.toThrow("写入应用设置失败");
});
