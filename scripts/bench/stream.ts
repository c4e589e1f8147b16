// A reply of 3,000 pieces that streams into a conversation of 500 turns, in the real browser: whether the page stays quick, and
// what the long conversation adds. Goals: no task above 100 ms, and at most twice the time that 5 turns take.
import type { CDPSession, Page } from "playwright-core";
import { startTestPages, type TestPages } from "../../pages/shell/test-pages.ts";
import type { Measurement } from "./run.ts";

const PIECES = 3000;
const PACE_MS = 5;

const measure: Measurement = async () => {
  const pages = await startTestPages([], "rendering/gallery/index.html");
  try {
    // The browser compiles what it will before it counts.
    await play(pages, 5);
    const short = await play(pages, 5);
    const long = await play(pages, 500);
    return {
      "500 turns: open after": `${long.opening.toFixed(0)} ms`,
      "500 turns: longest task while they open": describe(long.openingTasks),
      "500 turns: longest task while a reply streams": describe(long.tasks),
      "500 turns: tasks above 50 ms while it streams": String(long.tasks.length),
      "main-thread time, against that with 5 turns": `${(long.busy / short.busy).toFixed(2)} times`,
      "a reader who has scrolled up": long.moved < 1 ? "stays in place" : `is moved by ${long.moved} pixels`,
    };
  } finally {
    await pages.close();
  }
};
export default measure;

const describe = (tasks: number[]) => (tasks.length > 0 ? `${Math.max(...tasks).toFixed(0)} ms` : "below 50 ms");

interface Played {
  opening: number;
  openingTasks: number[];
  /** Milliseconds of each task above 50 ms while the reply streamed. */
  tasks: number[];
  /** Milliseconds that the main thread worked meanwhile. */
  busy: number;
  /** Pixels by which a reader in the middle of the list was moved. */
  moved: number;
}

async function play(pages: TestPages, turns: number): Promise<Played> {
  const page = await pages.open(`?turns=${turns}`);
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Performance.enable");
  await watchTasks(page);
  await page.locator(`[data-message-id="turn-${turns - 1}"]`).waitFor();
  const opening = await page.evaluate(() => performance.now());
  // Until the diagrams are drawn and the code in sight has its colours.
  await page.waitForTimeout(3000);
  const openingTasks = await takeTasks(page);

  const before = await busyTime(devTools);
  await page.evaluate(([pace, pieces]) => playReply(pace!, pieces!), [PACE_MS, PIECES]);
  await page.waitForTimeout(500);
  const busy = (await busyTime(devTools)) - before;
  const tasks = await takeTasks(page);

  const moved = await page.evaluate(async () => {
    const list = document.querySelector(".message-list-scroll")!;
    list.dispatchEvent(new WheelEvent("wheel", { deltaY: -100, bubbles: true }));
    list.scrollTop = list.scrollHeight / 2;
    await new Promise((drawn) => setTimeout(drawn, 500));
    const place = list.scrollTop;
    await playReply(5, 200);
    return Math.abs(list.scrollTop - place);
  });
  await page.context().close();
  return { opening, openingTasks, tasks, busy, moved };
}

declare global {
  var longTasks: number[];
}

async function watchTasks(page: Page): Promise<void> {
  await page.evaluate(() => {
    globalThis.longTasks = [];
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longTasks.push(duration);
    });
    observer.observe({ type: "longtask", buffered: true });
  });
}

const takeTasks = (page: Page) => page.evaluate(() => longTasks.splice(0));

async function busyTime(devTools: CDPSession): Promise<number> {
  const { metrics } = await devTools.send("Performance.getMetrics");
  return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
}
