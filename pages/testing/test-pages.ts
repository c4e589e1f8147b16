// Opens the pages in a real browser with the fake core, for tests and measurements.
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build, preview } from "vite";
import { findBrowser } from "../../src/host/browser/find.ts";
import type { FakeCore } from "./fake-core.ts";
import type { FakeRunOptions } from "./fake-run.ts";

const ROOT = join(import.meta.dirname, "../..");
const ENTRIES = ["preview.html", "rendering/editor/test-page.html", "testing/gallery/index.html"] as const;

/** Only the last list of features on a command line counts, so this one repeats what Playwright switches off. */
const UNWANTED_FEATURES = [
  "AvoidUnnecessaryBeforeUnloadCheckSync",
  "DestroyProfileOnBrowserClose",
  "HttpsUpgrades",
  "HttpsFirstBalancedModeAutoEnable",
  "LensOverlay",
  "MediaRouter",
  "PaintHolding",
  "SuppressFullscreenFromUnfocusedView",
  "ThirdPartyStoragePartitioning",
  "AvoidCorsURLLoaderRestartOnRedirect",
  "TcpPortRandomizationWin",
  "OptimizationHints",
  "NetworkTimeServiceQuerying",
  "AimEnabled",
  "PreconnectToSearch",
  "msForceBrowserSignIn",
  "msEdgeUpdateLaunchServicesPreferredVersion",
  // Load two hidden pages with each page, for the list below an address bar.
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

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
  entry?: (typeof ENTRIES)[number];
  /** Added to the default arguments of the browser. */
  browserArgs?: string[];
  /** Uses React's development build, which shows warnings and runs effects twice. It is several times slower. */
  development?: boolean;
}

const pagesOf = (run: string) => join(run, "test-pages");

/** `npm test` does this once for all its tests. */
export const buildTestPages = (run: string) => buildPages(pagesOf(run));

function findBuiltPages(): string | undefined {
  const run = process.env.VELMORA_TEST_RUN;
  return run && existsSync(pagesOf(run)) ? pagesOf(run) : undefined;
}

async function buildPages(outDir: string, development = false): Promise<void> {
  process.env.NODE_ENV = development ? "development" : "production";
  const input = ENTRIES.map((entry) => join(ROOT, "pages", entry));
  const configFile = join(ROOT, "vite.config.ts");
  await build({ configFile, logLevel: "error", build: { outDir, rolldownOptions: { input } } });
}

export async function startTestPages(options: TestPagesOptions = {}): Promise<TestPages> {
  const { entry = "preview.html", browserArgs = [], development = false } = options;
  const shared = development ? undefined : findBuiltPages();
  const outDir = shared ?? mkdtempSync(join(tmpdir(), "velmora-pages-"));
  if (!shared) await buildPages(outDir, development);
  const server = await preview({
    configFile: false,
    logLevel: "error",
    build: { outDir },
    preview: { port: 0, host: "127.0.0.1" },
  });
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: [
      `--disable-features=${UNWANTED_FEATURES.join()}`,
      ...browserArgs,
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ],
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
      if (!shared) rmSync(outDir, { recursive: true, force: true });
    },
  };
}
