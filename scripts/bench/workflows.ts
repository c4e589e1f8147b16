// What a run's view costs as the run grows, and what workflows cost those who don't use them.
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { globSync, mkdirSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { openEngine } from "../../packages/dynamic-workflow/src/engine/test-driver.ts";
import type {} from "../../pages/globals.d.ts";
import { openTestWorld } from "../../src/main/lib/orchestrator/test-agent-services.ts";
import { RunProgress } from "../../src/main/lib/workflow/run-progress.ts";
import { workflowView } from "../../src/main/lib/workflow/run-view.ts";
import { Workflows } from "../../src/main/lib/workflow/workflows.ts";
import { launchApp, signIn } from "../../tests/app/index.ts";
import { personAt } from "../../tests/app/person.ts";
import { type Measurement, middle } from "./parts/figures.ts";

const OTHER_RUNS = 200;

const measure: Measurement = async () => {
  // The first round only warms the code up.
  await timeLiveView(5000);
  const [short, long] = [await timeLiveView(50), await timeLiveView(5000)];
  const [alone, beside] = await timeOpening();
  return {
    "a live run's view": `${short.toFixed(3)} ms with 50 events, ${long.toFixed(3)} ms with 5,000`,
    "a live run's view with 5,000 events, beside 50": { value: long / short, unit: "times", goal: 3 },
    "opening a conversation": `${alone.toFixed(0)} ms, ${beside.toFixed(0)} ms beside ${OTHER_RUNS} runs of others`,
    [`opening a conversation beside ${OTHER_RUNS} runs, against none`]: {
      value: beside / alone,
      unit: "times",
      goal: 1.2,
    },
    "modules of workflows that the start loads": listStartModules(),
  };
};
export default measure;

const storedRun = (id: string) => ({
  id,
  input: { sessionId: randomUUID(), name: "对账", script: "return 1;".padEnd(4000), args: {} },
  startedAt: 1,
  cwd: ".",
});

/** Three roles work one after another. The view is requested after each step, as the card does. */
async function timeLiveView(eventCount: number): Promise<number> {
  using world = openTestWorld();
  const workflows = new Workflows(world);
  let events = 0;
  const { engine, journal, ask, answer } = openEngine({}, { emit: () => void events++ });
  const run = storedRun("run");
  const live = { run, controller: new AbortController(), stopping: false, done: Promise.resolve() };
  workflows.liveRuns.set(run.id, { ...live, children: new Set(), progress: new RunProgress(journal, run.id) });
  const actors = ["甲", "乙", "丙"].map((name) => engine.createActor("actor", name));
  const times: number[] = [];
  for (let step = 1; events < eventCount; step++) {
    void ask(actors[step % actors.length]!);
    await answer(`ask@${step}`, step);
    const begun = performance.now();
    workflowView(workflows, run);
    times.push(performance.now() - begun);
  }
  return middle(times.slice(-11));
}

/** From the click in the list until the answer shows and the session's drafts and runs are known. */
async function timeOpening(): Promise<[number, number]> {
  await using app = await launchApp();
  await signIn(app);
  const person = personAt(app);
  const titles = ["第一件事", "第二件事"];
  for (const [index, title] of titles.entries()) {
    await app.service.script({ text: `${title}好了。` });
    if (index > 0) await person.newSession();
    await person.say(title);
    await person.sees("工作当前未运行", title);
  }
  const sessions = await app.page.evaluate(() => pageBridge.listAgentSessions());
  async function openBoth(): Promise<number> {
    const times: number[] = [];
    for (let round = 0; round < 20; round++) {
      const title = titles[round % titles.length]!;
      const { id } = sessions.find((session) => session.title === title)!;
      const begun = performance.now();
      await person.button(`工作当前未运行 ${title}`).dispatchEvent("click");
      await app.page.waitForFunction(`document.querySelector("[role=log]")?.textContent.includes("${title}好了。")`);
      await app.page.evaluate(
        (id) => Promise.all([pageBridge.listWorkflowRuns(id), pageBridge.listWorkflowDrafts(id)]),
        id,
      );
      times.push(performance.now() - begun);
    }
    return middle(times);
  }

  await openBoth();
  const alone = await openBoth();
  const dataFolder = dirname(
    join(app.dataRoot, globSync("accounts/*/*/agent-sessions.json", { cwd: app.dataRoot })[0]!),
  );
  for (let count = 0; count < OTHER_RUNS; count++) {
    const run = { ...storedRun(randomUUID()), completedAt: 2, cancelled: true };
    const folder = join(dataFolder, "workflows-phase-a", run.id);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "run.json"), JSON.stringify(run));
  }
  return [alone, await openBoth()];
}

function listStartModules(): string {
  const code = `import { registerHooks } from "node:module";
    registerHooks({ load: (url, context, next) => (/workflow/.test(url) && console.log(url), next(url, context)) });
    for (const name of ["start-steps", "quit-steps"]) await import(\`./src/main/start/\${name}.ts\`);`;
  const cwd = join(import.meta.dirname, "../..");
  const urls = execFileSync(process.execPath, ["--input-type=module", "-e", code], { cwd, encoding: "utf8" });
  return urls
    .trim()
    .split("\n")
    .map((url) => `${basename(dirname(url))}/${basename(url)}`)
    .join(", ");
}
