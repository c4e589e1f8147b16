// The program as `npm start` runs it: one instance, and nothing left behind however it ends.
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { findMarkedProcesses } from "../scripts/processes.ts";
import { findBrowser } from "../src/host/browser/find.ts";
import { createHome, startProgram } from "./program.ts";

let home: string;
beforeEach(() => {
  home = createHome();
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

const processes = () => findMarkedProcesses(`VELMORA_PERSONAL_TEST_HOME=${home}`);

async function expectNothingLeft(): Promise<void> {
  await vi.waitFor(async () => expect(await processes()).toEqual([]), { timeout: 10_000, interval: 200 });
}

test("a second start hands over and ends; a wish to stop ends everything in order", async () => {
  const program = startProgram({ home });
  expect(await (await program.page()).title()).toBe("Velmora");
  const second = startProgram({ home, args: ["second"] });
  expect((await once(second.process, "exit"))[0]).toBe(0);
  expect(program.process.exitCode).toBeNull();

  program.process.kill("SIGINT");
  expect((await once(program.process, "exit"))[0]).toBe(0);
  await expectNothingLeft();
  expect(readdirSync(home).filter((name) => name.startsWith("start-"))).toEqual([]);
});

test("whatever is killed takes the rest along, and the next start works", async () => {
  const program = startProgram({ home });
  await program.page();
  const core = (await processes()).find(({ command }) => command === "Velmora")!;
  process.kill(core.pid, "SIGKILL");
  expect((await once(program.process, "exit"))[0]).toBe(1);
  await expectNothingLeft();

  const next = startProgram({ home });
  await next.page();
  next.process.kill("SIGKILL");
  await expectNothingLeft();
});

test("on a full disk the start says so, and names the data folder", async () => {
  const { process: start, output } = startProgram({ home });
  execFileSync("prlimit", [`--pid=${start.pid}`, "--fsize=1:"]);
  expect((await once(start, "exit"))[0]).toBe(1);
  expect(output()).toContain(`磁盘空间不足，请先腾出一些空间。\n数据文件夹：${home}`);
  await expectNothingLeft();
});

test("without a screen, the command itself prints an address that opens the program", async () => {
  // A person's own home and keyring stay out of it.
  const { DISPLAY, WAYLAND_DISPLAY, DBUS_SESSION_BUS_ADDRESS, XDG_CONFIG_HOME, ...env } = process.env;
  const npm = spawn("npm", ["start"], {
    cwd: join(import.meta.dirname, ".."),
    env: { ...env, HOME: home, VELMORA_PERSONAL_TEST_HOME: "" },
    stdio: ["ignore", "pipe", "inherit"],
    detached: true,
  });
  onTestFinished(() => void (npm.exitCode === null && npm.signalCode === null && process.kill(-npm.pid!, "SIGKILL")));
  let output = "";
  npm.stdout.on("data", (piece) => (output += piece));
  const address = await vi.waitUntil(() => /http:\S+key=\w+/.exec(output)?.[0], { timeout: 100_000 });
  await using browser = await chromium.launch({
    executablePath: findBrowser()!,
    chromiumSandbox: process.getuid?.() !== 0,
  });
  const page = await browser.newPage();
  await page.goto(address);
  await page.getByRole("button", { name: "创建账号" }).waitFor();

  // As Ctrl+C does, which reaches the whole group.
  process.kill(-npm.pid!, "SIGINT");
  await once(npm, "exit");
  await vi.waitFor(async () => expect(await findMarkedProcesses(`HOME=${home}`)).toEqual([]), { timeout: 10_000 });
});
