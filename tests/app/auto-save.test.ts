// Tests in the running program that nothing typed is lost when it ends in the middle of a word. What all forms that save
// by themselves have in common is tested in `pages/drafts/auto-save.test.ts`.
import { globSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { type App, launchApp, signIn } from "./index.ts";

/** The browser writes the page's storage to the disk once a second. */
function isOnDisk({ dataRoot }: App, text: string): boolean {
  const files = globSync("host/browser/*/Local Storage/leveldb/*.log", { cwd: dataRoot });
  return files.some((file) => readFileSync(`${dataRoot}/${file}`).includes(text, 0, "utf16le"));
}

it("stores a new task when it quits, and keeps the last letters of its text in a crash", async () => {
  await using app = await launchApp();
  await signIn(app);
  const field = (name: string) => app.page.getByLabel(name, { exact: true });
  const click = (name: string) => app.page.getByRole("button", { name, exact: true }).click();
  const open = async (entry: string) => {
    await click("工具与设置");
    await app.page.getByRole("menuitem", { name: entry }).click();
  };
  const openTask = async () => {
    await open("定时任务");
    await app.page
      .getByText(/定时任务 1/)
      .first()
      .click();
  };
  const tasks = () => app.page.evaluate(() => pageBridge.listAutomations());

  await open("定时任务");
  await click("新建定时任务");
  await field("任务描述").pressSequentially("整理邮");
  await app.restart();
  expect(await tasks()).toMatchObject([{ prompt: "整理邮", active: true }]);

  await openTask();
  await field("运行次数上限").pressSequentially("30");
  await app.page.keyboard.press("F5");
  await expect.poll(async () => (await tasks())[0]!.maxRuns).toBe(30);

  await openTask();
  await field("任务描述").press("End");
  await field("任务描述").pressSequentially("件");
  await expect.poll(() => isOnDisk(app, "整理邮件")).toBe(true);
  await app.comeBack(() => app.kill("browser"));
  await openTask();
  await expect.poll(async () => (await tasks())[0]!.prompt).toBe("整理邮件");

  await field("任务描述").press("End");
  await field("任务描述").pressSequentially("箱");
  await app.kill("core");
  await app.restart();
  await openTask();
  await expect.poll(async () => (await tasks())[0]!.prompt).toBe("整理邮件箱");
}, 300_000);
