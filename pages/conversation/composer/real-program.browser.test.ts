// Checks in the whole program that everything that was put into the composer reaches the model and the transcript
// unchanged.
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CDPSession } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { createGate } from "../../../tests/app/gate.ts";
import { type App, launchApp, signIn } from "../../../tests/app/index.ts";
import { type Person, personAt } from "../../../tests/app/person.ts";
import { encodeAgentHistoryQuoteToken } from "../../rules/selection-quotes.ts";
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

/**
 * Fills the composer as a person would: with an input method, the clipboard, the command menu, and a folder from the
 * file manager.
 */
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
  const menu = page.getByRole("dialog", { name: "Velmora命令菜单" });
  for (const name of ["项目文件", "PROJECT.md"]) await menu.getByRole("button", { name }).click();
  await page.keyboard.insertText("谢谢");
}

/** Returns the person's messages in the last request to the model. */
async function toldToModel(): Promise<string[]> {
  const requests = (await app.service.requests()).filter(({ body }) => (body as { tools?: unknown[] })?.tools?.length);
  const { messages } = requests.at(-1)!.body as { messages: { role: string; content: unknown }[] };
  return messages.filter(({ role }) => role === "user").map((message) => JSON.stringify(message));
}

it.each(["at once", "from the queue"])("sends everything %s", async (road) => {
  await lin.newSession();
  const isQueued = road === "from the queue";
  const gate = createGate(app);
  await app.service.script(...(isQueued ? [{ tools: gate.tools }, { text: "忙完了" }] : []), { text: "都收到了" });
  if (isQueued) await lin.say("等一下");
  await writeEverything();
  await app.page.keyboard.press("Enter");
  if (isQueued) await app.page.getByLabel("队列", { exact: true }).getByText("汇总").waitFor();
  gate.open();
  await lin.message("assistant", "都收到了").waitFor();

  const told = (await toldToModel()).at(-1)!;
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
  // No files are listed as results, because the agent hasn't created any.
  await lin.message("assistant", "都收到了").getByText("已完成").waitFor();
  expect(await app.page.getByRole("region", { name: "工作成果" }).count()).toBe(0);
});

it("tells the model everything that a message refers to, even after it was edited, queued or sent again", async () => {
  const { page } = app;
  const other = await page.evaluate(async () => {
    await pageBridge.createAgentProject({ name: "秋季" });
    return (await pageBridge.createAgentSession("旧工作")).id;
  });
  await page.reload();
  await lin.newSession();
  await lin.composer.click();
  const place = { sourceType: "agent-history", messageId: "m", selectionStart: 0, selectionEnd: 2, turn: 1 } as const;
  const quote = encodeAgentHistoryQuoteToken({ text: "原话在此", filePath: "回复", capturedAt: 0, ...place });
  await paste(page, { text: `像 &session:${other} 那样，用 /skill:xlsx 和 #mcp:crm 看 ${quote} 和` });
  await paste(page, { files: [["现场.png", "image/png", PICTURE]] });
  /** Checks a message in a request to the model. The attached files must exist at the given paths. */
  const expectAll = (told: string | undefined, text: string) => {
    for (const part of [text, other, "xlsx", "crm", "原话在此", /预算\.csv/]) expect(told).toMatch(part);
    const path = /现场\.png: ([^"\\]+)/.exec(told ?? "")?.[1] ?? "";
    expect(existsSync(path), path).toBe(true);
  };
  const answered = (text: string) => lin.message("assistant", text).waitFor();

  // A dropped file is copied into the session's folder, and is moved with it to another workspace.
  const { x, y } = (await lin.composer.boundingBox())!;
  const data = { items: [], files: [join(folder, "预算.csv")], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await devTools.send("Input.dispatchDragEvent", { type, x: x + 40, y: y + 20, data });
  }
  await lin.composer.getByText("@预算.csv").waitFor();
  await page.getByRole("button", { name: "选择这项工作的项目" }).click();
  await page.getByRole("group", { name: "可用项目" }).getByText("秋季").click();
  await page.getByRole("button", { name: "选择这项工作的项目" }).getByText("秋季").waitFor();

  await lin.composer.click();
  for (const key of ["Control+a", "Control+x", "Control+v", "End"]) await page.keyboard.press(key);
  await page.keyboard.insertText("一遍");
  await app.service.fail({ path: "/api/model-cloud/work-items", method: "POST", status: 403 });
  await app.service.script({ text: "试过了" }, { text: "改过了" }, { text: "接着做" });
  await page.keyboard.press("Enter");
  await lin.button("再试一次").click();
  await answered("试过了");
  expectAll((await toldToModel()).at(-1), "一遍");

  await lin.message("user", "一遍").hover();
  await lin.button("编辑并重新发送").click();
  await page.getByRole("textbox", { name: "编辑用户消息" }).click();
  await page.keyboard.press("End");
  await page.keyboard.insertText("，要快");
  await page.keyboard.press("Enter");
  await answered("改过了");
  expectAll((await toldToModel()).at(-1), "一遍，要快");

  await lin.message("assistant", "改过了").getByRole("button", { name: "按当前模型从此处分叉" }).click();
  await page.getByText("已创建分叉工作").waitFor();
  await lin.say("继续");
  await answered("接着做");
  expectAll((await toldToModel()).at(-2), "一遍，要快");

  await app.restart();
  await app.service.script({ text: "记得" });
  await lin.message("assistant", "接着做").waitFor();
  await lin.say("还有吗");
  await answered("记得");
  expectAll((await toldToModel()).at(-3), "一遍，要快");
});
