// From `npm start` to the first paint of the main window, beside what the same browser needs for an empty page; and the
// memory that core and window then hold.
import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../../src/host/browser/find.ts";
import { startBrowser } from "../../src/host/browser/process.ts";
import { startProgram } from "../../tests/program.ts";
import { findMarkedProcesses, findProcessesByCommand, type RunningProcess } from "../processes.ts";

const RUNS = 3;
const SETTLE_MS = 3000;
const EMPTY_PAGE = "data:text/html,<title>Empty</title>.";

export default async function measure(): Promise<Record<string, string>> {
  const starts: number[] = [];
  const empty: number[] = [];
  let memory = { core: 0, window: 0 };
  // The first start builds the pages and fills caches, and does not count.
  for (let run = 0; run <= RUNS; run++) {
    const began = Date.now();
    const program = startProgram();
    const painted = await firstPaint(await program.page());
    if (run > 0) starts.push(painted - began);
    if (run === RUNS) {
      await pause(SETTLE_MS);
      memory = await readMemory(program.home);
    }
    await program.stop();
    empty.push(await paintEmptyPage());
  }
  const ratio = median(starts) / median(empty);
  return {
    "npm start to first paint": `${median(starts)} ms, ${ratio.toFixed(1)} times an empty page`,
    "memory of the core": `${memory.core} MB`,
    "memory of the window's browser": `${memory.window} MB`,
  };
}

/** As a point in time. */
function firstPaint(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const entries = () => performance.getEntriesByName("first-paint");
    while (entries().length === 0) await new Promise((resolve) => setTimeout(resolve, 10));
    return Math.round(performance.timeOrigin + entries()[0]!.startTime);
  });
}

async function paintEmptyPage(): Promise<number> {
  const profileFolder = await mkdtemp(join(tmpdir(), "velmora-empty-"));
  const began = Date.now();
  const browser = startBrowser({
    program: findBrowser()!,
    profileFolder,
    logFile: join(profileFolder, "browser.log"),
    app: EMPTY_PAGE,
    headless: true,
    openPort: true,
    hosts: [],
  });
  await browser.client.send("Browser.getVersion");
  const [port] = readFileSync(join(profileFolder, "DevToolsActivePort"), "utf8").split("\n");
  const joined = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const painted = await firstPaint(joined.contexts()[0]!.pages()[0]!);
  await browser.end();
  await rm(profileFolder, { recursive: true, force: true });
  return painted - began;
}

async function readMemory(home: string): Promise<{ core: number; window: number }> {
  const started = await findMarkedProcesses(`VELMORA_PERSONAL_TEST_HOME=${home}`);
  return {
    core: megabytes(started.filter(({ command }) => command === "Velmora")),
    window: megabytes(await findProcessesByCommand(join(home, "host/browser"))),
  };
}

/** Memory that processes share is divided among them. */
function megabytes(processes: RunningProcess[]): number {
  const sizes = processes.map(({ pid }) => {
    const match = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"));
    return Number(match?.[1] ?? 0);
  });
  return Math.round(sizes.reduce((sum, size) => sum + size, 0) / 1024);
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
