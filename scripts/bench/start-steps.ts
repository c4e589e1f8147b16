// What each step of the program's start takes: first those of `npm start`, then the core's, and these beside the time in
// which the host opens an empty window.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, rmSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { NODE_FLAGS } from "../../src/host/node-flags.ts";
import { createWindowParts } from "../../src/host/window-host.ts";
import { createHome, startProgram } from "../../tests/program.ts";
import { middle } from "./parts/figures.ts";

const RUNS = 3;
const TIMES = /各步用时（毫秒）: (\{.*\})/;
const FIRST_STEPS_RUNS = 9;
/** The start script writes it right before it begins the core. */
const START_STATE = /^start-\d+\.json$/;

export default async function measure(): Promise<Record<string, string>> {
  const starts: Record<string, number>[] = [];
  const empty: number[] = [];
  const home = createHome();
  // The first start builds the pages and fills caches, and does not count.
  for (let run = 0; run <= RUNS; run++) {
    const program = startProgram({ home });
    await program.page();
    while (!TIMES.test(program.output())) await new Promise((resolve) => setTimeout(resolve, 50));
    if (run > 0) starts.push(JSON.parse(TIMES.exec(program.output())![1]!));
    program.process.kill("SIGINT");
    await new Promise((resolve) => program.process.once("exit", resolve));
    empty.push(await openEmptyWindow());
  }
  const first = await timeFirstSteps(home);
  // Programs that were stopped while they started may still be ending, and writing files.
  await rm(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });

  const steps = Object.keys(starts[0]!).map((name) => [name, middle(starts.map((times) => times[name] ?? 0))] as const);
  const sum = steps.reduce((total, [, time]) => total + time, 0);
  const seen = steps.filter(([, time]) => time > 0).map(([name, time]) => [name, `${time} ms`]);
  const ratio = (sum / middle(empty)).toFixed(1);
  return {
    ...first,
    ...Object.fromEntries(seen),
    "all steps": `${sum} ms, ${ratio} times an empty window of the host`,
  };
}

/** Milliseconds until the core's process begins, with `npm start` and with the start script alone. */
async function timeFirstSteps(home: string): Promise<Record<string, string>> {
  const [byCommand, byScript]: [number[], number[]] = [[], []];
  for (let run = 0; run < FIRST_STEPS_RUNS; run++) {
    byCommand.push(await timeToCore(home, "npm", ["start"]));
    byScript.push(await timeToCore(home, process.execPath, [...NODE_FLAGS, "scripts/start.ts"]));
  }
  const [whole, script] = [middle(byCommand), middle(byScript)].map(Math.round) as [number, number];
  return { "npm start until the core begins": `${whole} ms, of these ${script} ms by the start script itself` };
}

async function timeToCore(home: string, program: string, args: string[]): Promise<number> {
  // A person's terminal knows only the system's Node.js.
  const path = process.env.PATH!.split(delimiter).filter((folder) => !folder.includes("node_modules"));
  const states = () => readdirSync(home).filter((name) => START_STATE.test(name));
  // The state file of the previous start is still there, because its script was stopped immediately.
  for (const name of states()) rmSync(join(home, name));
  const begun = performance.now();
  const start = spawn(program, args, {
    cwd: join(import.meta.dirname, "../.."),
    env: { ...process.env, PATH: path.join(delimiter), VELMORA_PERSONAL_TEST_HOME: home },
    stdio: "ignore",
    detached: true,
  });
  while (states().length === 0) await pause(2);
  const time = performance.now() - begun;
  const ended = once(start, "exit");
  // Sends Ctrl+C to the whole process group, as a terminal does, because npm doesn't always pass it on.
  process.kill(-start.pid!, "SIGINT");
  await ended;
  return time;
}

async function openEmptyWindow(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), "velmora-window-"));
  const fixtures = join(import.meta.dirname, "../../src/host/fixtures");
  const begun = performance.now();
  const host = await createWindowParts({
    folder,
    logFolder: folder,
    resourcesFolder: fixtures,
    pagesFolder: join(fixtures, "pages"),
    version: "0",
    packaged: false,
    test: true,
  });
  const window = await host.windows.create({ url: "/empty.html", width: 800, height: 600 });
  await new Promise<void>((resolve) => window.on("ready", resolve));
  const time = performance.now() - begun;
  await host.browser.closePages();
  await host.browser.end();
  await rm(folder, { recursive: true, force: true });
  return time;
}
