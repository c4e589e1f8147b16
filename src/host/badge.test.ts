import { spawnSync } from "node:child_process";
import { expect, onTestFinished, test, vi } from "vitest";
import { createBadge } from "./badge.ts";
import { createFakeHost } from "./fake/fake-host.ts";
import { createTestSystem } from "./system/test-system.ts";
import { startTestTray } from "./tray/test-tray.ts";

const hasBus = spawnSync("dbus-daemon", ["--version"]).status === 0;

test.runIf(hasBus)("Linux launchers hear each number, and that there is none any more", async () => {
  await using desktop = await startTestTray();
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", desktop.env.DBUS_SESSION_BUS_ADDRESS);
  onTestFinished(() => void vi.unstubAllEnvs());
  const badge = createBadge("linux", createTestSystem(null));
  const window = createFakeHost().windows.first();
  for (const count of [0, 3, 0]) expect(await badge.set(count, window)).toBe(true);
  await expect.poll(() => desktop.counts).toEqual([3, 0]);
});

test("Windows draws the number over the window's button, and takes it away again", async () => {
  const window = createFakeHost().windows.first();
  const system = createTestSystem("windows", {
    GetWindowTextW: (_window: number, text: Buffer) => text.write(window.page.scripts[0]!, "utf16le") / 2,
    CoCreateInstance: (...args: unknown[]) => (args.at(-1) as Buffer).writeUInt8(7) && 0,
    CreateIconFromResourceEx: () => 5,
    "method 18": () => 0,
  });
  const badge = createBadge("win32", system);
  for (const count of [0, 120, 0]) expect(await badge.set(count, window)).toBe(true);
  expect(system.callsOf("method 18")).toEqual([
    [1, 5, "120 条待处理"],
    [1, 0, ""],
  ]);
  expect(system.callsOf("DestroyIcon")).toEqual([[5]]);
});
