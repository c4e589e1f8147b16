// The tasks of a page's main thread during an action. As long as one of them lasts, the page answers to nothing.
import type { Browser } from "playwright-core";

/**
 * In milliseconds. On a busy machine the thread also waits for others: then the time in which it has worked tells
 * more.
 */
export interface PageTask {
  held: number;
  worked: number;
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Microseconds: `dur` is the elapsed time, `tdur` the processor time. */
  dur?: number;
  tdur?: number;
  args: { name?: string };
}

/** Returns the tasks of the page that has worked most. */
export async function recordTasks<Result>(browser: Browser, action: () => Promise<Result>) {
  const devTools = await browser.newBrowserCDPSession();
  const threads = new Map<string, PageTask[]>();
  const ofPages = new Set<string>();
  devTools.on("Tracing.dataCollected", ({ value }) => {
    for (const { name, pid, tid, dur = 0, tdur = 0, args } of value as unknown as TraceEvent[]) {
      const thread = `${pid} ${tid}`;
      if (name === "thread_name" && args.name === "CrRendererMain") ofPages.add(thread);
      if (name !== "ThreadControllerImpl::RunTask") continue;
      const task = { held: dur / 1000, worked: tdur / 1000 };
      const tasks = threads.get(thread);
      if (tasks) tasks.push(task);
      else threads.set(thread, [task]);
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
  const [tasks = []] = [...threads]
    .filter(([thread]) => ofPages.has(thread))
    .map(([, tasks]) => tasks)
    .sort((a, b) => workOf(b) - workOf(a));
  return { result, tasks };
}

export const workOf = (tasks: readonly PageTask[]) => tasks.reduce((total, { worked }) => total + worked, 0);
