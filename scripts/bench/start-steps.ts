// What each step of the program's start takes, and the whole beside the time in which the host opens an empty window.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createWindowParts } from "../../src/host/window-host.ts";
import { createHome, startProgram } from "../../tests/program.ts";
import { middle } from "./parts/figures.ts";

const RUNS = 3;
const TIMES = /各步用时（毫秒）: (\{.*\})/;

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
  await rm(home, { recursive: true, force: true });

  const steps = Object.keys(starts[0]!).map((name) => [name, middle(starts.map((times) => times[name] ?? 0))] as const);
  const sum = steps.reduce((total, [, time]) => total + time, 0);
  const seen = steps.filter(([, time]) => time > 0).map(([name, time]) => [name, `${time} ms`]);
  const ratio = (sum / middle(empty)).toFixed(1);
  return { ...Object.fromEntries(seen), "all steps": `${sum} ms, ${ratio} times an empty window of the host` };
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
