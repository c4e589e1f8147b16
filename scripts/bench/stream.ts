// A reply of 3,000 pieces that streams into a session of 500 turns, in the real browser and with the whole window around
// it: whether the page stays quick, and what the long conversation adds. Then many sessions, one after the other:
// whether the page lets go of those that it has left. Tasks are measured by the time in which the page's main thread
// really worked, so that other programs of the machine don't count.
import type { Page } from "playwright-core";
import { startTestPages, type TestPages } from "../../pages/testing/test-pages.ts";
import type { Measurement } from "./parts/figures.ts";
import { type PageTask, recordTasks, workOf } from "./parts/page-tasks.ts";

const TURNS = 500;
const PIECES = 3000;
/** The number of characters in each piece. */
const PIECE = 6;
/**
 * Milliseconds between two pieces: enough time to draw each piece also in the long conversation, so that both are drawn
 * equally often.
 */
const PACE_MS = 15;
/** Milliseconds after which the diagrams are drawn, and the visible code is highlighted. */
const SETTLE_MS = 3000;
const SESSIONS = 40;

const measure: Measurement = async () => {
  const pages = await startTestPages();
  try {
    // The first round isn't counted, because the browser still compiles the code.
    await play(pages, 5, 300);
    const short = await play(pages, 5, PIECES);
    const long = await play(pages, TURNS, PIECES);
    const guided = await play(pages, TURNS, PIECES, true);
    const memory = await openSessionsTwice(pages);
    return {
      [`${TURNS} turns: the newest can be read after`]: `${long.opening.toFixed(0)} ms`,
      [`${TURNS} turns: all are drawn after`]: `${long.drawing.toFixed(0)} ms`,
      [`${TURNS} turns: longest task until then`]: `${longest(long.openingTasks).toFixed(0)} ms`,
      [`${TURNS} turns: longest task while a reply streams`]: { value: longest(long.tasks), unit: "ms", goal: 100 },
      [`${TURNS} turns: tasks above 50 ms while it streams`]: String(
        long.tasks.filter(({ worked }) => worked > 50).length,
      ),
      [`${TURNS} turns: main-thread time, against that with 5 turns`]: {
        value: workOf(long.tasks) / workOf(short.tasks),
        unit: "times",
        goal: 2,
      },
      [`${TURNS} turns: main-thread time while the guide waits, against that without`]: {
        value: workOf(guided.tasks) / workOf(long.tasks),
        unit: "times",
        goal: 1.2,
      },
      "a reader who has scrolled up is moved by": { value: long.moved, unit: "pixels", goal: 0 },
      [`memory after ${SESSIONS} works were opened twice, against once`]: {
        value: memory[1]! / memory[0]!,
        unit: "times",
        goal: 1.1,
      },
    };
  } finally {
    await pages.close();
  }
};
export default measure;

const longest = (tasks: readonly PageTask[]) => Math.max(0, ...tasks.map(({ worked }) => worked));

interface Played {
  /** Milliseconds until the newest turn was painted, and until all were. */
  opening: number;
  drawing: number;
  /** While the turns were mounted, and while the reply streamed. */
  openingTasks: readonly PageTask[];
  tasks: readonly PageTask[];
  /** By how many pixels the text has moved for a person who reads in the middle of the list. */
  moved: number;
}

async function play(pages: TestPages, turns: number, pieces: number, isGuided = false): Promise<Played> {
  const page = await pages.open(`?scene=long&turns=${turns}&pace=${PACE_MS}&reply=${pieces * PIECE}`);
  await page.locator('[data-session-id="w0"]').waitFor();
  await page.waitForTimeout(SETTLE_MS);
  const opened = await recordTasks(pages.browser, async () => {
    const start = Date.now();
    const opening = await openSession(page, "w0");
    // Turns that are out of sight get their content later.
    await page.waitForFunction(() => !document.querySelector("[data-empty-row]"), undefined, { timeout: 0 });
    const drawing = Date.now() - start;
    await page.waitForTimeout(SETTLE_MS);
    return { opening, drawing };
  });
  if (isGuided) await letGuideWait(page);
  const { tasks } = await recordTasks(pages.browser, async () => {
    // The end is reported by an event. Searching the page for it would take more time than the reply.
    const answered = page.evaluate(() => new Promise<void>((done) => pageBridge.onAgentStreamComplete(() => done())));
    await page.locator('[data-input-mode="agent"] [contenteditable="true"]').click();
    await page.keyboard.insertText("再写一遍");
    await page.keyboard.press("Enter");
    await answered;
  });
  const moved = await page.evaluate(measureMoved);
  await page.context().close();
  return { ...opened.result, openingTasks: opened.tasks, tasks, moved };
}

/** Starts a tutorial whose one step waits for a reply. */
async function letGuideWait(page: Page): Promise<void> {
  await page.evaluate(() => {
    const step = {
      id: "wait",
      title: "等待",
      body: "",
      target: "personal.chat.reply",
      completion: "reply-completed",
      sample: "",
    } as const;
    const tutorial = { id: "wait", revision: 1, title: "等待回复", description: "", first_run: true, steps: [step] };
    Object.assign(pageBridge.companion, {
      catalog: async () => ({ identity: "bench", tutorials: [{ ...tutorial, edition: "personal" }] }),
    });
    window.dispatchEvent(new CustomEvent("velmora:companion:open"));
  });
  await page.getByRole("button", { name: "等待回复" }).click();
}

/** In the page: milliseconds from the click to the paint of the newest turn. */
function openSession(page: Page, id: string): Promise<number> {
  return page.evaluate(async (id) => {
    const nextFrame = () => new Promise(requestAnimationFrame);
    const start = performance.now();
    document.querySelector<HTMLElement>(`[data-session-id="${id}"] > button`)!.click();
    const isShown = () => {
      const newest = [...document.querySelectorAll(`[data-companion-session="${id}"] [data-message-id]`)].at(-1);
      return newest?.textContent && newest.checkVisibility({ opacityProperty: true });
    };
    while (!isShown()) await nextFrame();
    await nextFrame();
    return performance.now() - start;
  }, id);
}

/** In the page: someone reads in the middle of the list while another reply begins, streams and ends. */
async function measureMoved(): Promise<number> {
  const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time));
  const list = document.querySelector(".message-list-scroll")!;
  list.dispatchEvent(new WheelEvent("wheel", { deltaY: -100, bubbles: true }));
  list.scrollTop = list.scrollHeight / 2;
  await pause(1000);
  const { left, top, width, height } = list.getBoundingClientRect();
  const read = document.elementFromPoint(left + width / 2, top + height / 2)!;
  const place = () => read.getBoundingClientRect().top;
  const before = place();
  const sent = pageBridge.sendAgentMessage({ sessionId: "w0", userMessage: "继续", channelId: "openai" });
  let moved = 0;
  for (let look = 0; look < 6; look++) {
    await pause(500);
    moved = Math.max(moved, Math.abs(place() - before));
    if (look === 4) await pageBridge.stopAgent("w0");
  }
  await sent;
  return read.isConnected ? moved : Number.POSITIVE_INFINITY;
}

/** The page's memory after each of two rounds through all sessions. */
async function openSessionsTwice(pages: TestPages): Promise<number[]> {
  const page = await pages.open("?scene=long");
  await page.locator('[data-session-id="w0"]').waitFor();
  // Loads everything that is only loaded once before the memory is measured.
  await openSession(page, "w0");
  await page.locator(".diagram").first().waitFor();
  const devTools = await page.context().newCDPSession(page);
  const memory: number[] = [];
  for (let round = 0; round < 2; round++) {
    for (let index = 0; index < SESSIONS; index++) {
      await openSession(page, `w${index}`);
      await page.waitForTimeout(200);
    }
    await page.waitForTimeout(SETTLE_MS);
    await devTools.send("HeapProfiler.collectGarbage");
    const heap = await devTools.send("Runtime.getHeapUsage");
    memory.push(heap.usedSize + heap.embedderHeapUsedSize + heap.backingStorageSize);
  }
  await page.context().close();
  return memory;
}
