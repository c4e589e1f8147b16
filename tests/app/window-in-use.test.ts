// Tests situations of long-term use: a long list, and reloading or archiving during a run.
import { expect } from "vitest";
import type {} from "../../pages/globals.d.ts";
import { story } from "../road/story.ts";
import { createGate } from "./gate.ts";

story("a running turn is kept after a reload and in the archive, with its text and costs", async ({ app, lin }) => {
  const { page, service } = app;
  const gate = createGate(app);
  await service.script({ text: "先看看：从 $5 涨到 $10。", tools: gate.tools }, { text: "看完了。" });
  await lin.say("涨价了吗，答是/否");
  const steps = page.getByRole("button", { name: /^正在执行命令/ });
  const seesSteps = async () => {
    if ((await steps.getAttribute("aria-expanded")) !== "true") await steps.click();
    await page.getByText("先看看：从 $5 涨到 $10。").waitFor();
  };
  await seesSteps();
  await page.reload();
  await seesSteps();

  const row = page.locator("aside [data-session-id]").first();
  const choose = async (item: string) => {
    await row.click({ button: "right" });
    await page.getByRole("menuitem", { name: item }).click();
  };
  const showScope = async (name: string) => {
    await page.getByLabel("工作范围").click();
    await page.getByRole("menuitemradio", { name }).click();
    await page.getByRole("menu").waitFor({ state: "detached" });
  };
  await choose("归档这项工作");
  await showScope("已归档");
  await choose("恢复到工作列表");
  await showScope("全部工作");
  await row.click();
  await seesSteps();
  await page.getByRole("button", { name: "暂停任务" }).waitFor();
  gate.open();
  await lin.message("assistant", "看完了。").waitFor();

  await choose("归档这项工作");
  await showScope("已归档");
  await row.click();
  await page.reload();
  await page.getByRole("button", { name: "打开问答抽屉" }).waitFor();
});

story("a list of a hundred sessions can be scrolled to its end", async ({ app: { page } }) => {
  await page.evaluate(async () => {
    for (let number = 1; number <= 100; number++) await pageBridge.createAgentSession(`第 ${number} 项`);
  });
  await page.reload();
  await page.getByLabel("查找项目或工作").click();
  await page.getByLabel("筛选工作").fill("第");
  const rows = page.locator("aside [data-session-id]");
  await expect
    .poll(() =>
      rows
        .last()
        .scrollIntoViewIfNeeded()
        .then(() => rows.count()),
    )
    .toBe(100);
});
