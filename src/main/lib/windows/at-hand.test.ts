// Global shortcuts, the quick task, and the window behind the tray.
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createFakeHost } from "../../../host/fake/fake-host.ts";
import type { TrayOptions } from "../../../host/host.ts";
import { updateSettings } from "../settings/settings-service.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { createGlobalShortcuts } from "./global-shortcuts.ts";
import { createMainWindow } from "./main-window.ts";
import { createQuickTaskWindow } from "./quick-task-window.ts";
import { type AppTray, createAppTray } from "./tray.ts";

let data: ReturnType<typeof useTestDataRoot>;
beforeEach(() => {
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  data = useTestDataRoot();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  data.remove();
});

function start(platform: NodeJS.Platform, isSignedIn = true) {
  const host = createFakeHost({ platform, resourcesFolder: join(import.meta.dirname, "../../../../resources") });
  const tray = createAppTray(host);
  const mainWindow = createMainWindow({ host, isQuitting: () => false, hasTray: tray.isOpen });
  const nobodyAsks = { getPendingRequests: () => [] };
  const agents = {
    sessions: { listVisibleAgentSessions: () => [{ id: "draft", title: "新工作", createdAt: 1, updatedAt: 1 }] },
    agent: { isAgentSessionActive: () => false },
    permissions: nobodyAsks,
    questions: nobodyAsks,
    plans: nobodyAsks,
  } as unknown as Parameters<AppTray["open"]>[0];
  const quickTask = createQuickTaskWindow({ host, mainWindow, isSignedIn: () => isSignedIn });
  return { host, tray, mainWindow, quickTask, openTray: () => tray.open(agents, mainWindow) };
}

test("shortcuts follow the person's choices for this system, and may change places", async () => {
  const host = createFakeHost({ platform: "win32" });
  const shortcuts = createGlobalShortcuts(host);
  updateSettings({ shortcutOverrides: { "quick-task": { win: "", mac: null }, "voice-dictation": { win: "cmd+K" } } });
  for (const id of ["quick-task", "show-main-window", "voice-dictation"] as const) {
    await shortcuts.registerGlobalShortcut(id, () => id);
  }
  const held = () => Object.fromEntries([...host.shortcuts.held].map(([text, press]) => [text, press()]));
  expect(held()).toEqual({
    "Alt+Space": "quick-task",
    "CommandOrControl+Shift+P": "show-main-window",
    "CommandOrControl+K": "voice-dictation",
  });

  updateSettings({
    shortcutOverrides: {
      "quick-task": { win: "Cmd+K" },
      "show-main-window": { win: null },
      "voice-dictation": { win: "Alt+Space" },
    },
  });
  const answers = await Promise.all([1, 2].map(() => shortcuts.reregisterAllGlobalShortcuts()));
  for (const answer of answers)
    expect(answer).toEqual({ "quick-task": true, "show-main-window": false, "voice-dictation": true });
  expect(held()).toEqual({ "CommandOrControl+K": "quick-task", "Alt+Space": "voice-dictation" });
  // Without global shortcuts, none is taken by another program.
  vi.spyOn(host.shortcuts, "available").mockReturnValueOnce(false);
  expect(await shortcuts.reregisterAllGlobalShortcuts()).toEqual({});
  await shortcuts.unregisterAllGlobalShortcuts();
  expect([held(), await shortcuts.getGlobalShortcutRegistrationStatus()]).toEqual([{}, {}]);
});

test("the panel is made once, on the display under the pointer, and anew when it was lost", async () => {
  const { host, quickTask } = start("linux");
  const workArea = { x: 1920, y: 0, width: 1920, height: 1040 };
  host.displays.list.push({ bounds: workArea, workArea, primary: false, scale: 1 });
  // The second press comes while the panel is still being made.
  await Promise.all([quickTask.toggleQuickTaskWindow(), quickTask.toggleQuickTaskWindow()]);
  const panel = host.panels.made[0]!;
  expect(panel.place).toBeNull();
  await quickTask.toggleQuickTaskWindow();
  expect(panel.place).toEqual({ x: 2540, y: 260, width: 680, height: 320 });
  expect(panel.page.sent).toEqual([["quick-task:focus"]]);
  panel.destroy();
  await quickTask.toggleQuickTaskWindow();
  expect(host.panels.made.map((made) => made.isVisible())).toEqual([false, true]);
});

test("signed out, the shortcut brings the main window and no panel", async () => {
  const { host, mainWindow, quickTask } = start("linux", false);
  await quickTask.toggleQuickTaskWindow();
  expect(mainWindow.get()).not.toBeNull();
  expect(host.panels.made).toEqual([]);
});

test.each([true, false])(
  "on Linux a closed window ends the program, panel or not, unless there is a tray: %s",
  async (hasTray) => {
    const { host, mainWindow, quickTask, openTray } = start("linux");
    const quit = vi.spyOn(host.app, "quit").mockImplementation(() => {});
    if (hasTray) await openTray();
    await quickTask.toggleQuickTaskWindow();
    (await mainWindow.showAndFocus()).close();
    expect(quit).toHaveBeenCalledTimes(hasTray ? 0 : 1);
  },
);

test("on Windows the window waits behind the tray, and comes back when that is lost", async () => {
  const { host, tray, mainWindow, openTray } = start("win32");
  await openTray();
  const window = await mainWindow.showAndFocus();
  window.close();
  expect([window.alive(), window.isVisible()]).toEqual([true, false]);
  const options = host.callsOf("tray.open")[0]![0] as TrayOptions;
  // Its only session was never used.
  expect(options.menu()[1]).toMatchObject({ label: "暂无最近的工作" });
  expect(options.icon).toMatch(/personal-icon\.ico$/);
  options.onLost!();
  await expect.poll(() => window.isVisible()).toBe(true);
  expect(tray.isOpen()).toBe(false);
});

test.each([
  [300, 460],
  [5000, 1000],
])("on macOS a window that leaves full screen in %i ms is hidden after %i ms", async (leaving, hidden) => {
  vi.useFakeTimers();
  const window = await start("darwin").mainWindow.showAndFocus();
  window.isFullScreen = () => true;
  window.leaveFullScreen = () => new Promise((resolve) => setTimeout(resolve, leaving));
  window.close();
  await vi.advanceTimersByTimeAsync(hidden - 1);
  expect(window.isVisible()).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  expect(window.isVisible()).toBe(false);
});
