// What goes into a message: everything that the composer takes must reach the model and the transcript as it was put in.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CDPSession } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createGate } from "../../../tests/app/gate.ts";
import { type App, launchApp, signIn } from "../../../tests/app/index.ts";
import { type Person, personAt } from "../../../tests/app/person.ts";
import { paste } from "./test-paste.ts";

let app: App;
let lin: Person;
let devTools: CDPSession;
let folder: string;
beforeAll(async () => {
  app = await launchApp();
  await signIn(app);
  lin = personAt(app);
  folder = join(app.dataRoot, "春季资料");
  mkdirSync(folder);
  writeFileSync(join(folder, "预算.csv"), "场地,3000\n");
  devTools = await app.page.context().newCDPSession(app.page);
  await app.page.evaluate(() => pageBridge.updateSettings({ longTextPasteAsAttachmentEnabled: true }));
  await app.page.reload();
});
afterAll(() => app?.[Symbol.asyncDispose]());

const LONG_TEXT = "这份说明很长。".repeat(400);
const PICTURE = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/** As a person would: with an input method, the clipboard, the "/" menu, and a folder from the file manager. */
async function writeEverything(): Promise<void> {
  const { page } = app;
  await lin.composer.click();
  await devTools.send("Input.imeSetComposition", { text: "hui zong", selectionStart: 8, selectionEnd: 8 });
  await devTools.send("Input.insertText", { text: "汇总" });
  await paste(page, { text: LONG_TEXT });
  await paste(page, { files: [["现场.png", "image/png", PICTURE]] });
  await page.getByRole("button", { name: "放大图片：现场.png" }).waitFor();

  const { x, y } = (await lin.composer.boundingBox())!;
  const data = { items: [], files: [folder], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await devTools.send("Input.dispatchDragEvent", { type, x: x + 40, y: y + 20, data });
  }
  await lin.composer.getByText("@春季资料").waitFor();

  await page.keyboard.type("/");
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  const menu = page.getByRole("dialog", { name: "Velmora 命令菜单" });
  for (const name of ["项目文件", "PROJECT.md"]) await menu.getByRole("button", { name }).click();
  await page.keyboard.insertText("谢谢");
}

/** The last message of the person, as the model got it. */
async function lastToldToModel(): Promise<string> {
  const requests = (await app.service.requests()).filter(({ body }) => (body as { tools?: unknown[] })?.tools?.length);
  const { messages } = requests.at(-1)!.body as { messages: { role: string; content: unknown }[] };
  return JSON.stringify(messages.findLast(({ role }) => role === "user"));
}

it.each(["at once", "from the queue"])("sends all of it %s", async (road) => {
  await lin.newWork();
  const isQueued = road === "from the queue";
  const gate = createGate(app);
  await app.service.script(...(isQueued ? [{ tools: gate.tools }, { text: "忙完了" }] : []), { text: "都收到了" });
  if (isQueued) await lin.say("等一下");
  await writeEverything();
  await app.page.keyboard.press("Enter");
  if (isQueued) await app.page.getByLabel("队列", { exact: true }).getByText("汇总").waitFor();
  gate.open();
  await lin.message("assistant", "都收到了").waitFor();

  const told = await lastToldToModel();
  for (const part of [
    "汇总",
    `@file:${folder}`,
    /@file:[^"]*PROJECT\.md/,
    "谢谢",
    /clipboard-\d{8}-\d{6}\.txt: /,
    /现场\.png: /,
  ]) {
    expect(told).toMatch(part);
  }
  const shown = lin.message("user", "汇总");
  for (const part of ["春季资料", "PROJECT.md", "谢谢"]) await shown.getByText(part).waitFor();
  await shown.getByText(/^clipboard-/).waitFor();
  await shown.getByRole("img", { name: "现场.png" }).waitFor();
  // The agent has made nothing.
  await lin.message("assistant", "都收到了").getByText("已完成").waitFor();
  expect(await app.page.getByRole("region", { name: "工作成果" }).count()).toBe(0);
});
