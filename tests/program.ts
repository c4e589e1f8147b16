// The whole program, started as `npm start` does it, on a data folder of its own and in a browser without a screen.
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
/** The first start in a new checkout builds the pages. */
const START_LIMIT_MS = 100_000;

export interface Program {
  /** The data folder. */
  home: string;
  /** The start script. */
  process: ChildProcess;
  /** What it has printed so far. */
  output(): string;
  /** The main window's page, as soon as it has loaded. */
  page(): Promise<Page>;
  /** Asks the program to end, and removes its data. */
  stop(): Promise<void>;
}

export interface ProgramOptions {
  home?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** Of an installed build, which is then started in place of this checkout. */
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

/** An installed build takes only a folder with a name of its own. */
export function createHome(launcher?: string): string {
  return mkdtempSync(join(realpathSync(tmpdir()), launcher ? "velmora-personal-packaged-smoke-" : "velmora-program-"));
}

async function joinMainWindow(home: string, onScreen: boolean): Promise<Page> {
  const [port] = readFileSync(join(home, "host/browser/DevToolsActivePort"), "utf8").split("\n");
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  // Left to Playwright, the question before a close would be answered at once, and a window that is held open closes. This
  // holds for each connection, also one that came too early for the page.
  for (const context of browser.contexts()) context.on("dialog", () => {});
  const pages = browser.contexts().flatMap((context) => context.pages());
  const page = pages.find((candidate) => isMainWindow(new URL(candidate.url())));
  if (!page) throw new Error("The main window is not open yet.");
  await page.waitForLoadState();
  if (onScreen) await giveRealFocus(page);
  return page;
}

/** Playwright makes every page believe that it has the focus, and so it would never hear of losing it. */
export async function giveRealFocus(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  // A session can switch off only what it has switched on itself.
  for (const enabled of [true, false]) await session.send("Emulation.setFocusEmulationEnabled", { enabled });
  await session.detach();
}

function isMainWindow({ pathname, searchParams }: URL): boolean {
  return pathname === "/index.html" && !searchParams.has("window");
}
