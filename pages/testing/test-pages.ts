// Opens the pages in a real browser with the fake core, for tests and measurements.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build, preview } from "vite";
import { findBrowser } from "../../src/host/browser/find.ts";
import type { FakeCore } from "./fake-core.ts";
import type { FakeRunOptions } from "./fake-run.ts";

const ROOT = join(import.meta.dirname, "../..");

declare global {
  // Defined by the entry script of the preview.
  var fakeCore: FakeCore;
  var fakeRuns: FakeRunOptions;
}

export interface TestPages {
  browser: Browser;
  /** Opens a new tab with empty storage. `query` is described in `preview.ts`. */
  open(query?: string, options?: { width?: number; height?: number }): Promise<Page>;
  close(): Promise<void>;
}

interface TestPagesOptions {
  /** The HTML file, relative to `pages`. */
  entry?: string;
  /** Added to the default arguments of the browser. */
  browserArgs?: string[];
  /** Uses React's development build, which shows warnings and runs effects twice. It is several times slower. */
  development?: boolean;
}

export async function startTestPages(options: TestPagesOptions = {}): Promise<TestPages> {
  const { entry = "preview.html", browserArgs = [], development = false } = options;
  process.env.NODE_ENV = development ? "development" : "production";
  const outDir = mkdtempSync(join(tmpdir(), "velmora-pages-"));
  const configFile = join(ROOT, "vite.config.ts");
  const input = join(ROOT, "pages", entry);
  await build({ configFile, logLevel: "error", build: { outDir, rolldownOptions: { input } } });
  const server = await preview({
    configFile: false,
    logLevel: "error",
    build: { outDir },
    preview: { port: 0, host: "127.0.0.1" },
  });
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: [...browserArgs, ...(process.getuid?.() === 0 ? ["--no-sandbox"] : [])],
  });
  return {
    browser,
    async open(query = "", { width = 1280, height = 800 } = {}) {
      const context = await browser.newContext({ viewport: { width, height }, permissions: ["notifications"] });
      const page = await context.newPage();
      await page.goto(`${server.resolvedUrls!.local[0]}${entry}${query}`);
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}
