// A reply of 3,000 pieces that streams into a conversation of 500 turns, in the real browser: whether the page stays quick, and
// what the long conversation adds. All times are those in which the page's main thread really worked, so that other programs of
// the machine don't count.
import type { Browser } from "playwright-core";
import type {} from "../../pages/rendering/gallery/played-reply.tsx";
import { startTestPages, type TestPages } from "../../pages/shell/test-pages.ts";
import type { Measurement } from "./parts/figures.ts";

const PIECES = 3000;
/** Slow enough for either conversation, so that both are drawn equally often. */
const PACE_MS = 15;

const measure: Measurement = async () => {
  const pages = await startTestPages([], "rendering/gallery/index.html");
  try {
    // The browser compiles what it will before it counts.
    await play(pages, 5);
    const short = await play(pages, 5);
    const long = await play(pages, 500);
    return {
      "500 turns: open after": `${long.opening.toFixed(0)} ms`,
      "500 turns: longest task while they open": `${longest(long.openingTasks).toFixed(0)} ms`,
      "500 turns: longest task while a reply streams": { value: longest(long.tasks), unit: "ms", goal: 100 },
      "500 turns: tasks above 50 ms while it streams": String(long.tasks.filter((task) => task > 50).length),
      "500 turns: main-thread time, against that with 5 turns": {
        value: sum(long.tasks) / sum(short.tasks),
        unit: "times",
        goal: 2,
      },
      "a reader who has scrolled up is moved by": { value: long.moved, unit: "pixels", goal: 0 },
    };
  } finally {
    await pages.close();
  }
};
export default measure;

const longest = (tasks: readonly number[]) => Math.max(0, ...tasks);
const sum = (tasks: readonly number[]) => tasks.reduce((total, task) => total + task, 0);

interface Played {
  /** Milliseconds of each task while the turns were mounted, and while the reply streamed. */
  openingTasks: readonly number[];
  tasks: readonly number[];
  opening: number;
  /** Pixels by which a reader in the middle of the list was moved. */
  moved: number;
}

async function play(pages: TestPages, turns: number): Promise<Played> {
  const opened = await recordTasks(pages.browser, async () => {
    const page = await pages.open(`?turns=${turns}`);
    await page.locator(`[data-message-id="turn-${turns - 1}"]`).waitFor();
    const opening = await page.evaluate(() => performance.now());
    // Until the diagrams are drawn and the code in sight has its colours.
    await page.waitForTimeout(3000);
    return { page, opening };
  });
  const { page, opening } = opened.result;
  const { tasks } = await recordTasks(pages.browser, () =>
    page.evaluate(([pace, pieces]) => playReply(pace!, pieces!), [PACE_MS, PIECES]),
  );
  const moved = await page.evaluate(async (pace) => {
    const list = document.querySelector(".message-list-scroll")!;
    list.dispatchEvent(new WheelEvent("wheel", { deltaY: -100, bubbles: true }));
    list.scrollTop = list.scrollHeight / 2;
    await new Promise((drawn) => setTimeout(drawn, 500));
    const place = list.scrollTop;
    await playReply(pace, 200);
    return Math.abs(list.scrollTop - place);
  }, PACE_MS);
  await page.context().close();
  return { openingTasks: opened.tasks, opening, tasks, moved };
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Microseconds of work. */
  tdur?: number;
}

/** What the busiest main thread of all pages did meanwhile. */
async function recordTasks<Result>(browser: Browser, action: () => Promise<Result>) {
  const devTools = await browser.newBrowserCDPSession();
  const threads = new Map<string, number[]>();
  devTools.on("Tracing.dataCollected", ({ value }) => {
    for (const { name, pid, tid, tdur = 0 } of value as unknown as TraceEvent[]) {
      if (name !== "ThreadControllerImpl::RunTask") continue;
      const thread = `${pid} ${tid}`;
      const tasks = threads.get(thread);
      if (tasks) tasks.push(tdur / 1000);
      else threads.set(thread, [tdur / 1000]);
    }
  });
  await devTools.send("Tracing.start", {
    transferMode: "ReportEvents",
    traceConfig: { includedCategories: ["toplevel"] },
  });
  const result = await action();
  const complete = new Promise((resolve) => devTools.once("Tracing.tracingComplete", resolve));
  await devTools.send("Tracing.end");
  await complete;
  await devTools.detach();
  const [tasks = []] = [...threads.values()].sort((a, b) => sum(b) - sum(a));
  return { result, tasks };
}
