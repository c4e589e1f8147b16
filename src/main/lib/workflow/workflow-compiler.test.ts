import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { expect, test, vi } from "vitest";
import type { Child, Utility } from "../../../host/host.ts";
import { utility as systemUtility } from "../../../host/utility/utility.ts";
import { compileWorkflow } from "./workflow-compiler.ts";

const scriptOf = (phase: string) => `phase("${phase}"); return await agent().ask<number>("多少？");`;
const isRunning = (pid: number | undefined) => {
  try {
    return process.kill(pid!, 0);
  } catch {
    return false;
  }
};

test("compiles at the same time each get their own answer, however the others end, and leave no worker", async () => {
  const workers: Child[] = [];
  const utility: Utility = {
    ...systemUtility,
    fork: (entry, options) => workers[workers.push(systemUtility.fork(entry, options)) - 1]!,
  };
  const outcomes = Promise.allSettled([
    compileWorkflow(scriptOf("被杀"), { utility }),
    compileWorkflow(scriptOf("太慢"), { utility, timeoutMs: 1 }),
    compileWorkflow("\nmissing();", { utility }),
    compileWorkflow(scriptOf("计数"), { utility }),
  ]);
  process.kill(workers[0]!.pid!, "SIGKILL");

  expect(
    (await outcomes).map((outcome) => (outcome.status === "fulfilled" ? outcome.value : outcome.reason.message)),
  ).toEqual([
    "工作流预检进程退出（1），请重新尝试。",
    "工作流预检超时，请简化脚本后重试。",
    "第2行：Cannot find name 'missing'.",
    expect.objectContaining({
      askSpecs: new Map([["ask#1", { typed: true, schema: { type: "number" } }]]),
      sitePhases: new Map([
        ["actor#1", "计数"],
        ["ask#1", "计数"],
      ]),
    }),
  ]);
  expect(workers.filter(({ pid }) => isRunning(pid))).toEqual([]);
});

test("a process that compiles never loads the TypeScript library, and its worker ends with it", async () => {
  const program = `
    import { createRequire } from "node:module";
    import { utility } from "../../../host/utility/utility.ts";
    import { compileWorkflow } from "./workflow-compiler.ts";
    for (const name of ["facade/caps", "facade/registry", "facade/hole-ids", "schema/validate"]) {
      await import("@velmora/dynamic-workflow/" + name + ".ts");
    }
    let worker;
    compileWorkflow("", { utility: { fork: (...parts) => (worker = utility.fork(...parts)) } });
    // A stopped process reacts to nothing, like a busy one.
    if (process.platform !== "win32") process.kill(worker.pid, "SIGSTOP");
    console.log(JSON.stringify({ pid: worker.pid, loaded: Object.keys(createRequire(import.meta.url).cache) }));
    process.exit();`;
  const { stdout } = await promisify(execFile)(process.execPath, ["--input-type=module", "--eval", program], {
    cwd: import.meta.dirname,
  });
  const { pid, loaded } = JSON.parse(stdout) as { pid: number; loaded: string[] };
  expect(loaded.filter((path) => path.includes("typescript"))).toEqual([]);
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false), 10_000);
});
