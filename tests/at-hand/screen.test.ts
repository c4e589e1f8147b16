// Tests the quick task and dictation from another application, with real windows, real keys and a tray.

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ShortcutOverride } from "@velmora/shared/types/settings.ts";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { startTestTray } from "../../src/host/tray/test-tray.ts";
import { createGate } from "../app/gate.ts";
import { type App, launchApp, signIn } from "../app/index.ts";
import { personAt } from "../app/person.ts";
import { NO_SCREEN, type Screen, startScreen } from "../app/screen.ts";
import { giveRealFocus } from "../program.ts";
import { OTHER_TITLE, openOtherApplication, pageOfKind } from "./desk.ts";
import { startVoice } from "./voice.ts";

const PICTURE = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";

describe.skipIf(NO_SCREEN)("on a screen", () => {
  const opened = new AsyncDisposableStack();
  let screen: Screen;
  let tray: Awaited<ReturnType<typeof startTestTray>>;
  let voice: Awaited<ReturnType<typeof startVoice>>;
  let other: Awaited<ReturnType<typeof openOtherApplication>>;
  let app: App;
  beforeAll(async () => {
    screen = opened.use(await startScreen());
    tray = opened.use(await startTestTray());
    voice = opened.use(await startVoice());
    app = opened.use(await launchApp({ screen, browserFlags: voice.browserFlags, env: tray.env }));
    await signIn(app);
    other = opened.use(await openOtherApplication(screen));
  });
  afterAll(() => opened.disposeAsync());

  const press = (keys: string) => screen.xdotool("key", keys);
  const focused = () => screen.xdotool("getwindowfocus", "getwindowgeometry", "getwindowname").catch(() => "");
  const panelHasFocus = () =>
    expect.poll(focused, { timeout: 30_000 }).toMatch(/Position: 460,250 .*\s+Geometry: 680x320/);
  const otherHasFocus = () => expect.poll(focused).toContain(OTHER_TITLE);
  const chooseShortcuts = (shortcutOverrides: Record<string, ShortcutOverride>) =>
    app.page.evaluate(async (shortcutOverrides) => {
      await pageBridge.updateSettings({ shortcutOverrides });
      return Object.values(await pageBridge.reregisterGlobalShortcuts());
    }, shortcutOverrides);

  const seen = new Set<object>();
  async function openPanel() {
    await other.focus();
    await press("ctrl+alt+j");
    const panel = await pageOfKind(app, "quick-task");
    await panelHasFocus();
    if (!seen.has(panel)) await giveRealFocus(panel);
    seen.add(panel);
    await panel.waitForFunction("document.hasFocus() && document.activeElement.matches('textarea')");
    return panel;
  }

  /** The program keeps running with its icon in the tray. */
  async function closeWindow() {
    await app.page.evaluate(() => pageBridge.windowClose());
    await expect.poll(() => screen.xdotool("search", "--onlyvisible", "--class", "velmora").catch(() => "")).toBe("");
  }

  it("registers the selected key combinations, and releases the previous ones", async () => {
    // The window manager already uses Alt+Space.
    const status = await app.page.evaluate(() => pageBridge.getGlobalShortcutRegistrationStatus());
    expect(status).toEqual({ "quick-task": false, "show-main-window": true, "voice-dictation": true });
    await app.page.keyboard.press("Control+,");
    await app.page.getByRole("button", { name: /^按键习惯/ }).click();
    const taken = app.page.getByText("被系统占用，换一个");
    await app.page.getByRole("group", { name: "快速任务" }).filter({ has: taken }).waitFor();
    expect(await taken.count()).toBe(1);
    await app.page.getByRole("button", { name: "收起工作偏好" }).click();
    await other.focus();
    await press("ctrl+shift+p");
    await expect.poll(focused).toContain("Velmora");
    expect(await other.keys()).not.toContain("KeyP");

    const overrides = {
      "quick-task": { win: "Ctrl+Banana" },
      "show-main-window": { win: "Cmd+Alt+M" },
      "voice-dictation": { win: null },
    };
    expect(await chooseShortcuts(overrides)).toEqual([false, true, false]);
    await other.focus();
    await press("ctrl+grave");
    await expect.poll(other.keys).toContain("Backquote");
    expect(await chooseShortcuts({ "quick-task": { win: "Cmd+Alt+J" } })).toEqual([true, true, true]);
  });

  it("keeps the panel's text while it is hidden, and creates a session for each task", async () => {
    await app.service.script({ text: "第一件好了" }, { text: "第二件好了" });
    const panel = await openPanel();
    await press("Return");
    await screen.xdotool("type", "first");
    await press("shift+Return");
    await screen.xdotool("type", "task");
    for (const hide of [() => press("Escape"), () => press("ctrl+alt+j"), other.focus]) {
      await hide();
      await otherHasFocus();
      await expect.poll(() => screen.xdotool("search", "--onlyvisible", "--class", "velmora")).toMatch(/^\d+$/);
      await openPanel();
    }
    expect(await panel.getByRole("textbox").inputValue()).toBe("first\ntask");

    await panel.evaluate(`navigator.clipboard.write([new ClipboardItem({
      "image/png": new Blob([Uint8Array.fromBase64("${PICTURE}")], { type: "image/png" }) })])`);
    await press("ctrl+v");
    await panel.getByText("image.png").waitFor();
    const onDisk = join(app.dataRoot, "清单.txt");
    writeFileSync(onDisk, "一");
    // Playwright would send the file's content, as for a browser on another computer.
    const session = await panel.context().newCDPSession(panel);
    const { result } = await session.send("Runtime.evaluate", { expression: "document.querySelector('input')" });
    await session.send("DOM.setFileInputFiles", { objectId: result.objectId, files: [onDisk] });
    await panel.getByText("清单.txt").waitFor();
    await press("Return");
    await app.page.getByRole("log").getByText("第一件好了").waitFor();
    const told = await app.service.toldToModel();
    for (const part of [`清单.txt: ${onDisk}`, "first\\ntask", '"type":"image"']) expect(told).toContain(part);

    await openPanel();
    await screen.xdotool("type", "second\n");
    await app.page.getByRole("log").getByText("第二件好了").waitFor();
    expect(await app.service.toldToModel()).not.toContain("first\\ntask");
  });

  it("dictates into another application, which keeps the focus", async () => {
    voice.nameIn(app);
    voice.texts.push("说给别处的话");
    await closeWindow();
    await other.focus();
    // Holding the key must not stop the dictation that it has started.
    await screen.xdotool("keydown", "ctrl+grave", "sleep", 1, "keyup", "ctrl+grave");
    const indicator = await pageOfKind(app, "voice-dictation-indicator");
    await indicator.waitForFunction("[...document.querySelectorAll('i')].some((bar) => bar.offsetHeight > 4)");
    await otherHasFocus();
    await press("ctrl+grave");
    await expect.poll(() => tray.notices.at(-1)?.body).toContain("自动粘贴失败，已复制到剪贴板");
    await otherHasFocus();

    const panel = await openPanel();
    await press("ctrl+v");
    await expect.poll(() => panel.getByRole("textbox").inputValue()).toBe("说给别处的话");
    await press("Escape");
    await otherHasFocus();
  });

  it("shows a notification while the window is closed, and a click on it opens the session", async () => {
    const lin = personAt(app);
    const question = { question: "在哪里办？", header: "场地", options: [{ label: "江边" }, { label: "图书馆" }] };
    const [first, second, third] = [createGate(app), createGate(app), createGate(app)];
    await app.service.script(
      { tools: first.tools },
      { tools: [{ name: "AskUserQuestion", args: { questions: [question] } }] },
      { tools: second.tools },
      { text: "那就在江边。" },
      { tools: third.tools },
      { status: 400, body: { error: { message: "这个请求不能处理" } } },
    );
    await lin.newSession();
    await lin.say("选场地");
    await lin.sees("工作进行中", "选场地");
    await lin.newSession();
    const called = tray.notices.length;

    await closeWindow();
    first.open();
    await expect.poll(() => tray.notices.slice(called)).toMatchObject([{ title: "Agent 需要你的输入" }]);
    expect(JSON.stringify(await tray.openMenu())).toMatch(/等你确认.*选场地.*最近/);
    tray.clickNotice(called);
    await expect.poll(focused).toMatch(/\nVelmora$/);
    await app.page.getByText("江边", { exact: true }).click();
    await lin.button("确认").click();

    await closeWindow();
    second.open();
    await expect.poll(() => tray.notices.slice(called + 1)).toMatchObject([{ title: "Agent 任务完成" }]);
    await tray.choose("选场地");
    await expect.poll(focused).toMatch(/\nVelmora$/);

    await lin.say("再选一次");
    await closeWindow();
    third.open();
    await expect.poll(() => tray.notices.slice(called + 2)).toMatchObject([{ title: "Agent 任务没有完成" }]);
  });

  it("keeps running while the window is closed, opens it again for a task, and quits from the tray", async () => {
    await app.service.script({ text: "回来了" });
    await openPanel();
    await press("Return");
    await (await pageOfKind(app, null)).getByRole("log").getByText("回来了").waitFor();

    await app.kill("browser");
    await expect.poll(() => app.log()).toContain("尝试恢复主 Renderer");
    // The window's final title, which is set when the page has been loaded. Before that, the new window may take the
    // focus again.
    await expect.poll(focused, { timeout: 30_000 }).toMatch(/\nVelmora$/);
    await other.focus();
    await press("ctrl+alt+j");
    await panelHasFocus();

    const logged = app.log().length;
    await tray.choose("退出Velmora");
    await expect.poll(() => app.log().slice(logged)).toContain("[全局快捷键] 已注销所有");
    await app.quit();
    await other.focus();
    await press("ctrl+alt+j");
    await expect.poll(other.keys).toContain("KeyJ");
  });
});
