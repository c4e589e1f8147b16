// The program as `npm start` runs it: one instance, and nothing left behind however it ends.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium } from "playwright-core";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { findMarkedProcesses } from "../scripts/leftovers.ts";

const START = join(import.meta.dirname, "../scripts/start.ts");

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(realpathSync(tmpdir()), "velmora-start-"));
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

function start(...args: string[]): ChildProcess {
  return spawn(process.execPath, [START, ...args], {
    env: { ...process.env, VELMORA_PERSONAL_TEST_HOME: home },
    stdio: "ignore",
  });
}

/** Joins the program's browser as soon as it shows a page. */
async function joinPage(): Promise<Browser> {
  return vi.waitFor(
    async () => {
      const [port] = readFileSync(join(home, "host/browser/DevToolsActivePort"), "utf8").split("\n");
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      const page = browser.contexts()[0]!.pages()[0];
      expect(await page?.title()).toBe("Velmora");
      return browser;
    },
    { timeout: 60_000, interval: 200 },
  );
}

const processes = () => findMarkedProcesses(`VELMORA_PERSONAL_TEST_HOME=${home}`);

async function expectNothingLeft(): Promise<void> {
  await vi.waitFor(async () => expect(await processes()).toEqual([]), { timeout: 10_000, interval: 200 });
}

test("a second start hands over and ends; a wish to stop ends everything in order", async () => {
  const program = start();
  await joinPage();
  const [code] = await once(start("second"), "exit");
  expect(code).toBe(0);
  expect(program.exitCode).toBeNull();

  program.kill("SIGINT");
  expect((await once(program, "exit"))[0]).toBe(0);
  await expectNothingLeft();
  expect(readdirSync(home).filter((name) => name.startsWith("start-"))).toEqual([]);
});

test("whatever is killed takes the rest along, and the next start works", async () => {
  const program = start();
  await joinPage();
  const core = (await processes()).find(({ command }) => command.includes("src/main/index.ts"))!;
  process.kill(core.pid, "SIGKILL");
  expect((await once(program, "exit"))[0]).toBe(1);
  await expectNothingLeft();

  const next = start();
  await joinPage();
  next.kill("SIGKILL");
  await expectNothingLeft();
});
