// The services of the system's desktop, through a real browser without a screen.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createPageClipboard } from "./clipboard.ts";
import { watchColorScheme } from "./color-scheme.ts";
import { createDialogs } from "./dialogs/dialogs.ts";
import { createDisplays } from "./displays.ts";
import type { Dialogs, HostWindow } from "./host.ts";
import { createWindowParts, type WindowParts } from "./window-host.ts";

const fixtures = join(import.meta.dirname, "fixtures");
const folder = mkdtempSync(join(tmpdir(), "velmora-desktop-"));
let parts: WindowParts;
let window: HostWindow;
let dialogs: Dialogs;

beforeAll(async () => {
  parts = await createWindowParts({
    folder,
    logFolder: folder,
    resourcesFolder: fixtures,
    pagesFolder: join(fixtures, "pages"),
    version: "0",
    packaged: false,
    test: true,
  });
  window = await parts.windows.create({ url: "/empty.html", width: 800, height: 600 });
  await new Promise<void>((resolve) => window.on("ready", resolve));
  dialogs = createDialogs(parts.browser, null);
});

afterAll(async () => {
  await parts.browser.closePages();
  await parts.browser.end();
  rmSync(folder, { recursive: true, force: true });
});

/** Does something in the dialog that is open, as soon as one is. */
async function inDialog(script: string): Promise<unknown> {
  const open = "document.documentElement.lastElementChild.shadowRoot";
  await expect.poll(() => window.page.run(`Boolean(${open}?.querySelector("dialog"))`)).toBe(true);
  return window.page.run(`(() => { const dialog = ${open}; ${script} })()`);
}

const press = (label: string) =>
  inDialog(`[...dialog.querySelectorAll("button")].find((button) => button.textContent === "${label}").click()`);

const mark = (name: string) =>
  inDialog(`[...dialog.querySelectorAll("option")].find((option) => option.value === "${name}").selected = true;
    dialog.querySelector("select").dispatchEvent(new Event("change"))`);

test("a question gives the pressed button, or the one that stands for cancelling", async () => {
  const options = { message: "继续吗？<b>", buttons: ["文件", "文件夹", "取消"], cancelId: 2 };
  const answer = dialogs.message(options, window);
  expect(await inDialog(`return dialog.querySelector("p").textContent`)).toBe("继续吗？<b>");
  await press("文件夹");
  expect(await answer).toBe(1);

  const cancelled = dialogs.message(options);
  await inDialog(`dialog.querySelector("dialog").dispatchEvent(new Event("cancel"))`);
  expect(await cancelled).toBe(2);
});

test("files are chosen inside folders, and an existing one is replaced only when the person agrees", async () => {
  const files = join(folder, "files");
  mkdirSync(join(files, "inner"), { recursive: true });
  writeFileSync(join(files, "inner", "a.md"), "");
  writeFileSync(join(files, "inner", "b.png"), "");

  const opened = dialogs.open({ defaultPath: files, filters: [{ name: "文本", extensions: ["md"] }] });
  await mark("inner");
  await press("选择");
  expect(await inDialog(`return [...dialog.querySelectorAll("option")].map(({ value }) => value)`)).toEqual(["a.md"]);
  await mark("a.md");
  await press("选择");
  expect(await opened).toEqual([join(files, "inner", "a.md")]);

  const saved = dialogs.save({ defaultPath: join(files, "inner", "b.png") });
  await press("保存");
  await press("取消");
  await inDialog(`dialog.querySelector('[aria-label="文件名"]').value = "c.png"`);
  await press("保存");
  expect(await saved).toBe(join(files, "inner", "c.png"));
});

test("the clipboard carries text and pictures", async () => {
  const clipboard = createPageClipboard(parts.browser);
  const dot = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  );
  await clipboard.writeText("复制\n“的”");
  expect(await clipboard.readText()).toBe("复制\n“的”");
  expect(await clipboard.readImage()).toBeNull();
  await clipboard.writeImage(dot);
  expect(
    Buffer.from((await clipboard.readImage())!)
      .subarray(1, 4)
      .toString(),
  ).toBe("PNG");
});

test("displays are told, and a change of the colour scheme is heard", async () => {
  const [display] = await createDisplays(parts.browser).all();
  expect(display).toMatchObject({ primary: true, bounds: { x: 0, y: 0 } });

  const scheme = watchColorScheme(parts.browser, null);
  const heard: boolean[] = [];
  scheme.onChange((dark) => heard.push(dark));
  const features = [{ name: "prefers-color-scheme", value: "dark" }];
  await parts.browser.page()!.command!("Emulation.setEmulatedMedia", { features });
  await vi.waitFor(() => expect(heard).toEqual([true]), 5000);
  expect(scheme.prefersDark()).toBe(true);
});
