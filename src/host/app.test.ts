import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createApp } from "./app.ts";
import type { HostOptions } from "./host.ts";
import { claimInstance } from "./instance.ts";

test("quitting can be held back; then pages close before the browser ends, and a second wish changes nothing", async () => {
  const steps: string[] = [];
  const exit = vi
    .spyOn(process, "exit")
    .mockImplementation(((code: number) => void steps.push(`exit ${code}`)) as never);
  const step = (name: string) => async () => void steps.push(name);
  const folder = mkdtempSync(join(tmpdir(), "app-"));
  const instance = (await claimInstance(folder, { argv: [], cwd: "/" }))!;
  const app = createApp({ instance } as HostOptions, { closePages: step("pages"), end: step("browser") });
  let holding = true;
  app.onQuitRequest((event) => {
    steps.push("asked");
    if (holding) event.preventDefault();
  });
  app.onQuitRequest(() => {
    throw new Error("a listener's own trouble");
  });

  app.quit();
  expect(steps).toEqual(["asked"]);
  // A second start must not count on a program that is about to end.
  await expect(once(connect(join(folder, "instance.sock")), "connect")).rejects.toThrow();
  holding = false;
  app.quit();
  app.quit();
  await expect.poll(() => steps).toEqual(["asked", "asked", "pages", "browser", "exit 0"]);
  exit.mockRestore();
  rmSync(folder, { recursive: true });
});

test("a browser that is gone doesn't keep the program from ending", async () => {
  vi.useFakeTimers();
  const exit = vi.spyOn(process, "exit").mockImplementation((() => {}) as never);
  const never = () => new Promise<void>(() => {});
  createApp({} as HostOptions, { closePages: never, end: never }).quit();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(exit).toHaveBeenCalledOnce();
  exit.mockRestore();
  vi.useRealTimers();
});

test.skipIf(process.platform === "win32")(
  "a file that never answers doesn't keep the program from ending",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "app-"));
    const silent = join(folder, "silent");
    execFileSync("mkfifo", [silent]);
    const look = `process.getBuiltinModule("fs").readFileSync(${JSON.stringify(silent)})`;
    const looks = [
      `new Worker(${JSON.stringify(look)}, { eval: true }).once("online", () => setTimeout(app.quit, 100))`,
      `void readFile(${JSON.stringify(silent)}); app.quit()`,
    ];
    for (const begin of looks) {
      const script = `
      import { readFile } from "node:fs/promises";
      import { Worker } from "node:worker_threads";
      import { createApp } from "${new URL("app.ts", import.meta.url).href}";
      const app = createApp({}, { closePages() {}, end() {} });
      ${begin}`;
      const core = spawn(process.execPath, ["--input-type=module", "--eval", script], { stdio: "ignore" });
      onTestFinished(() => void core.kill("SIGKILL"));
      expect(await once(core, "exit")).toEqual([null, "SIGKILL"]);
    }
    rmSync(folder, { recursive: true });
  },
);
