// The steps of `npm test`, once the dependencies are there: the checks, the unit tests, then the tests of the whole program
// in a browser without a window. Nothing stays behind: the tests' files lie in one temporary folder that is removed, and a
// process that outlives them is ended and counts as a failure.

import { spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { buildTestPages } from "../pages/testing/test-pages.ts";
import { ARCHIVE_PROGRAMS } from "../src/main/lib/migration/test-archives.ts";
import { isInstalled, SCREEN_PROGRAMS } from "../tests/app/screen.ts";
import { EDITOR_PROGRAMS } from "../tests/computer-use/editor.ts";
import { findMarkedProcesses } from "./processes.ts";
import { ensureBrowser } from "./start/browser.ts";
import { ensureChineseFont } from "./start/chinese-font.ts";
import { preparePages } from "./start/pages.ts";
import { prepareSkills } from "./start/skills.ts";
import { installSystemPackage } from "./start/system-packages.ts";

const VITEST = "node_modules/vitest/vitest.mjs";
interface Step {
  name: string;
  args: string[];
  mayRepeat?: boolean;
}

const OWN_STEPS: Step[] = [
  { name: "checks", args: ["scripts/check.ts"] },
  { name: "unit tests", args: [VITEST, "run", "--project", "unit", "--silent=passed-only"] },
  {
    name: "tests of the program",
    args: [VITEST, "run", "--project", "program", "--silent=passed-only"],
    mayRepeat: true,
  },
];
/** `npm run test:installed`: makes the real archive, sets it up elsewhere, uses it and updates it. */
const INSTALLED_STEPS: Step[] = [
  { name: "the installed build", args: [VITEST, "run", "--project", "installed", "--silent=passed-only"] },
];
const STEPS = process.argv.includes("--installed") ? INSTALLED_STEPS : OWN_STEPS;
/** A process that was asked to end may need a moment. */
const LEFTOVER_PATIENCE_MS = 3000;

const root = join(import.meta.dirname, "..");
process.chdir(root);
const folder = mkdtempSync(join(realpathSync(tmpdir()), "velmora-test-"));
const mark = `VELMORA_TEST_RUN=${folder}`;
const failed: string[] = [];
/** Test files that needed a second try. */
const repeated: string[] = [];
// Ctrl+C also reaches the running step; here it only keeps the next one from starting.
let interrupted = false;
process.on("SIGINT", () => {
  interrupted = true;
});

// Made before the builds, which change NODE_ENV.
const env = { ...process.env, TMPDIR: folder, TEMP: folder, TMP: folder, VELMORA_TEST_RUN: folder };

try {
  ensureBrowser(true);
  await ensureChineseFont();
  ensurePrograms();
  try {
    await Promise.all([preparePages(root), prepareSkills(root), STEPS === OWN_STEPS && buildTestPages(folder)]);
  } catch (error) {
    console.error((error as Error).message);
    failed.push("building the pages");
  }
  for (const { name, args, mayRepeat } of STEPS) {
    if (interrupted) break;
    console.log(`\n== ${name}`);
    const run = mayRepeat && process.env.CI ? succeedsWithSecondTry : succeeds;
    if (!(await run(args, env))) failed.push(name);
  }
  if (await endLeftovers()) failed.push("processes left running");
} finally {
  rmSync(folder, { recursive: true, force: true });
}
if (repeated.length > 0) console.log(`\nTried twice: ${repeated.join(", ")}.`);
console.log(failed.length > 0 ? `\nFailed: ${failed.join(", ")}.` : "\nEverything passed.");
process.exitCode = failed.length > 0 ? 1 : 0;

/** Tests whose programs are missing skip themselves, and the runner doesn't print why. */
function ensurePrograms(): void {
  const programs = Object.entries({ ...SCREEN_PROGRAMS, ...EDITOR_PROGRAMS, ...ARCHIVE_PROGRAMS });
  const lacking = () => programs.filter(([program]) => !isInstalled(program));
  for (const [program, name] of lacking()) installSystemPackage(name, program);
  const missing = lacking().map(([, name]) => name);
  if (missing.length > 0) console.log(`Tests are skipped that need what is not installed: ${missing.join(", ")}.`);
}

function succeeds(args: string[], env: NodeJS.ProcessEnv): Promise<boolean> {
  const child = spawn(process.execPath, args, { env, stdio: "inherit" });
  return new Promise((resolve, reject) => {
    child.once("error", reject);
    child.once("exit", (code) => resolve(code === 0));
  });
}

/**
 * One unlucky moment of a browser on a busy machine is no finding; the same failure twice is. The tests of a file build on
 * each other, so it is the whole file that runs again.
 */
async function succeedsWithSecondTry(args: string[], env: NodeJS.ProcessEnv): Promise<boolean> {
  const report = join(folder, "report.json");
  if (await succeeds([...args, "--reporter=default", "--reporter=json", `--outputFile.json=${report}`], env))
    return true;
  if (interrupted || !existsSync(report)) return false;
  const { testResults } = JSON.parse(readFileSync(report, "utf8")) as {
    testResults: { name: string; status: string }[];
  };
  const files = testResults.filter(({ status }) => status === "failed").map(({ name }) => name);
  if (files.length === 0) return false;
  console.log(`\n== once more: ${files.length} failed file(s)`);
  repeated.push(...files.map((file) => relative(root, file)));
  return succeeds([...args, ...files], env);
}

async function endLeftovers(): Promise<boolean> {
  if ((await findMarkedProcesses(mark)).length === 0) return false;
  await pause(LEFTOVER_PATIENCE_MS);
  const left = await findMarkedProcesses(mark);
  for (const { pid, command } of left) {
    console.error(`Left running by a test: ${pid} ${command.slice(0, 200)}`);
    try {
      process.kill(pid, "SIGKILL");
    } catch {
      // The process has already ended.
    }
  }
  return left.length > 0;
}
