// The pages in a real browser, on the fake core: for tests and measurements.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build, preview } from "vite";
import { findBrowser } from "../../src/host/browser/find.ts";
import type { FakeCore } from "./fake-core.ts";

const ROOT = join(import.meta.dirname, "../..");

declare global {
  // The entry for ordinary browser tabs publishes it.
  var fakeCore: FakeCore;
}

export interface TestPages {
  browser: Browser;
  /** Opens a tab of its own, with empty storage. `query` is what the preview entry understands. */
  open(query?: string, options?: { width?: number; height?: number }): Promise<Page>;
  close(): Promise<void>;
}

interface TestPagesOptions {
  /** The page, below `pages`. */
  entry?: string;
  /** For the browser, beside what it always gets. */
  browserArgs?: string[];
  /** React then warns, and runs effects twice. Such pages are several times slower than those that people get. */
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
