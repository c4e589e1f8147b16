// Starts the whole program like `npm start`, with its own data folder and a headless browser.
//
//   const program = startProgram();
//   const page = await program.page();
//   …
//   await program.stop();
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { NODE_FLAGS } from "../src/host/node-flags.ts";

const START = join(import.meta.dirname, "../scripts/start.ts");
/** The first start after a checkout builds the pages. */
const START_LIMIT_MS = 100_000;
const CONNECT_LIMIT_MS = 10_000;

export interface Program {
  /** The data folder. */
  home: string;
  /** The process of the start script. */
  process: ChildProcess;
  /** Returns the output so far. */
  output(): string;
  /** Returns the page of the main window after it has loaded. */
  page(): Promise<Page>;
  /** Ends the program, and deletes its data. */
  stop(): Promise<void>;
}

export interface ProgramOptions {
  home?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** The start script of an installed build, which is started instead of this checkout. */
  launcher?: string;
}

export function startProgram({ launcher, home = createHome(launcher), args = [], env }: ProgramOptions = {}): Program {
  const [program, ...start] = launcher ? [launcher] : [process.execPath, ...NODE_FLAGS, START];
  const started = spawn(program!, [...start, ...args], {
    env: {
      ...process.env,
      VELMORA_PERSONAL_TEST_HOME: home,
      ...(launcher && { VELMORA_PERSONAL_PACKAGED_SMOKE: "1" }),
      ...env,
    },
    stdio: ["ignore", "pipe", "pipe"],
  });
  const ended = once(started, "exit");
  let output = "";
  for (const stream of [started.stdout, started.stderr]) {
    stream.on("data", (piece) => {
      output += piece;
    });
  }
  return {
    home,
    process: started,
    output: () => output,
    async page() {
      const limit = Date.now() + START_LIMIT_MS;
      for (;;) {
        try {
          return await joinMainWindow(home, env?.VELMORA_TEST_SCREEN === "1");
        } catch (cause) {
          const over = started.exitCode !== null || Date.now() > limit;
          if (over) throw new Error(`The program shows no main window. It said:\n${output}`, { cause });
          await pause(100);
        }
      }
    },
    async stop() {
      started.kill("SIGINT");
      await ended;
      rmSync(home, { recursive: true, force: true });
    },
  };
}

/** An installed build only accepts a data folder with a certain name. */
export function createHome(launcher?: string): string {
  return mkdtempSync(join(realpathSync(tmpdir()), launcher ? "velmora-personal-packaged-smoke-" : "velmora-program-"));
}

async function joinMainWindow(home: string, onScreen: boolean): Promise<Page> {
  const [port, path] = readFileSync(join(home, "host/browser/DevToolsActivePort"), "utf8").split("\n");
  // With the path, since an earlier start may have left the file, and another program's browser may have the port now. If the
  // earlier browser ends just then, Playwright doesn't notice, and would wait for 30 seconds.
  const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`, { timeout: CONNECT_LIMIT_MS });
  // Without this listener, Playwright would immediately answer the question before closing, and close a window that
  // should stay open. It is needed for each connection, even if that was opened before the page.
  for (const context of browser.contexts()) context.on("dialog", () => {});
  const pages = browser.contexts().flatMap((context) => context.pages());
  const page = pages.find((candidate) => isMainWindow(new URL(candidate.url())));
  if (!page) throw new Error("The main window is not open yet.");
  await page.waitForLoadState();
  if (onScreen) await giveRealFocus(page);
  return page;
}

/** Playwright simulates the focus on every page, so the page wouldn't detect losing it. */
export async function giveRealFocus(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  // A debugging session can only disable the simulation that it has enabled itself.
  for (const enabled of [true, false]) await session.send("Emulation.setFocusEmulationEnabled", { enabled });
  await session.detach();
}

function isMainWindow({ pathname, searchParams }: URL): boolean {
  return pathname === "/index.html" && !searchParams.has("window");
}
