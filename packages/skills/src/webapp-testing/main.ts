// "webapp-testing.mjs" of the skill "webapp-testing".
import { stripVTControlCharacters } from "node:util";
import type { Page } from "playwright-core";
import { Problem, reportFaults, requireNames, runCommands } from "../shared/commands.ts";
import { assertFree, writeResult } from "../shared/files.ts";
import { readOperations } from "../shared/operations.ts";
import { launchBrowser } from "./browser.ts";
import { takeStep, testStep } from "./steps.ts";

const STEP_PATIENCE_MS = 8000;
const LOAD_PATIENCE_MS = 30_000;
const LONGEST_OUTLINE = 12_000;

await runCommands({
  run: {
    usage: "<地址> [--steps 步骤.json 或 -] [--picture 截图.png] [--width 1280]",
    options: { steps: { type: "string" }, picture: { type: "string" }, width: { type: "string" } },
    async run(names, { steps: source, picture, width = 1280, overwrite }) {
      const [address] = requireNames(names, ["地址"]);
      const steps = typeof source === "string" ? readOperations(source, testStep) : [];
      if (typeof picture === "string") assertFree(picture, overwrite);
      const browser = await launchBrowser();
      try {
        const page = await browser.newPage({ viewport: { width: Number(width), height: 800 } });
        page.setDefaultTimeout(STEP_PATIENCE_MS);
        const faults = watch(page);
        await page.goto(address, { timeout: LOAD_PATIENCE_MS }).catch((error) => {
          throw new Problem(`打不开 ${address}：${firstLine(error)}。先启动项目的服务，再核对端口。`);
        });
        // A page that keeps asking its server never gets quiet, and is looked at as it is.
        await page.waitForLoadState("networkidle", { timeout: 3000 }).catch(() => {});
        for (const [index, step] of steps.entries()) {
          try {
            await takeStep(page, step);
          } catch (error) {
            faults.add(`第 ${index + 1} 步 ${JSON.stringify(step)} 失败，后面的没有执行：${firstLine(error)}`);
            break;
          }
        }
        if (typeof picture === "string")
          await writeResult(picture, await page.screenshot({ fullPage: true }), overwrite);
        const outline = (await page.locator("body").ariaSnapshot()).slice(0, LONGEST_OUTLINE);
        return reportFaults([...faults], `${steps.length} 步全部通过，页面没有报错。`, [
          `现在的页面 ${page.url()}：`,
          outline,
        ]);
      } finally {
        await browser.close();
      }
    },
  },
});

/** Fills with what goes wrong in the page. */
function watch(page: Page): Set<string> {
  const faults = new Set<string>();
  page.on("pageerror", (error) => faults.add(`脚本错误：${firstLine(error)}`));
  page.on("console", (message) => {
    // A failed request is told below, with its address.
    if (message.type() === "error" && !message.text().startsWith("Failed to load resource")) {
      faults.add(`控制台错误：${message.text().slice(0, 300)}`);
    }
  });
  page.on("requestfailed", (request) => {
    const reason = request.failure()?.errorText;
    if (reason !== "net::ERR_ABORTED") faults.add(`请求失败：${request.url()}（${reason}）`);
  });
  page.on("response", (response) => {
    const isIcon = response.url().endsWith("/favicon.ico");
    if (response.status() >= 400 && !isIcon) faults.add(`HTTP ${response.status()}：${response.url()}`);
  });
  return faults;
}

function firstLine(error: unknown): string {
  return stripVTControlCharacters((error as Error).message).split("\n")[0]!;
}
