// Starts a browser with the Playwright that the project has installed. The script brings none of its own.
import { createRequire } from "node:module";
import { resolve } from "node:path";
import type { Browser, BrowserType } from "playwright-core";
import { findBrowser } from "../../../../src/host/browser/find.ts";
import { Problem } from "../shared/commands.ts";

const PACKAGES = ["playwright", "@playwright/test", "playwright-core"];

/** Playwright's own browser when it has been downloaded, else the installed one. */
export async function launchBrowser(): Promise<Browser> {
  const chromium = loadChromium();
  try {
    return await chromium.launch();
  } catch {
    const executablePath = findBrowser();
    if (executablePath) return chromium.launch({ executablePath });
    throw new Problem(
      "没有找到浏览器。请用户安装 Chrome、Edge 或 Chromium，或在项目里运行 npx playwright install chromium。",
    );
  }
}

function loadChromium(): BrowserType {
  const load = createRequire(resolve("package.json"));
  for (const name of PACKAGES) {
    try {
      return (load(name) as { chromium: BrowserType }).chromium;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "MODULE_NOT_FOUND") throw error;
    }
  }
  throw new Problem(
    "当前目录的项目没有装 Playwright。先 cd 到项目目录；确实没有时，征得用户同意后运行 npm install -D playwright。",
  );
}
