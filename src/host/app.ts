// The application itself: it runs only once, quits in order, and can be started again.
import type { Worker } from "node:worker_threads";
import type { BrowserAccess } from "./browser/access.ts";
import { askListeners, Emitter } from "./emitter.ts";
import type { App, Holdable, HostOptions } from "./host.ts";
import type { SecondStart } from "./instance.ts";
import { updateStartState } from "./start-state.ts";

/** At a logout the browser may be gone, and never say that its windows have closed. */
const STEP_PATIENCE_MS = 10_000;
const LOOK_PATIENCE_MS = 1000;

/** Those that haven't ended yet. */
const threads = new Set<Worker>();
process.on("worker", (thread) => {
  threads.add(thread);
  thread.once("exit", () => threads.delete(thread));
});

type AppEvents = { secondStart: (start: SecondStart) => void; quitRequest: (event: Holdable) => void };

export function createApp(options: HostOptions, browser: Pick<BrowserAccess, "closePages" | "end">): App {
  const events = new Emitter<AppEvents>();
  const { instance } = options;
  const argv = process.argv.slice(2);
  let listening = false;
  let quitting = false;

  async function end(): Promise<void> {
    for (const step of [browser.closePages, browser.end]) {
      try {
        await Promise.race([step(), new Promise((resolve) => setTimeout(resolve, STEP_PATIENCE_MS))]);
      } catch (error) {
        console.error("[host] a step of quitting failed:", error);
      }
    }
    await leave();
  }

  return {
    version: options.version,
    packaged: options.packaged,
    test: options.test,
    resourcesFolder: options.resourcesFolder,
    argv,
    platform: process.platform,
    onSecondStart(listener) {
      const off = events.on("secondStart", listener);
      if (!listening) instance?.onSecondStart((start) => events.emit("secondStart", start));
      listening = true;
      return off;
    },
    onQuitRequest: (listener) => events.on("quitRequest", listener),
    quit() {
      // Runs are paused before the program ends, which takes a while. If somebody starts it again meanwhile, that start
      // waits until this one has ended.
      instance?.refuseStarts();
      if (quitting || askListeners((event) => events.emit("quitRequest", event))) return;
      quitting = true;
      void end();
    },
    relaunch(args = argv) {
      if (!updateStartState({ relaunch: [...args] })) {
        console.warn("[host] no start script runs that could start the program again.");
      }
    },
    exit: (code) => process.exit(code),
  };
}

/** A look at a share that doesn't answer any more would hold `process.exit` for ever, also one in another thread. */
async function leave(): Promise<void> {
  for (const thread of threads) void thread.terminate();
  const isLooking = () => threads.size > 0 || process.getActiveResourcesInfo().some((name) => name.startsWith("FSReq"));
  const limit = Date.now() + LOOK_PATIENCE_MS;
  while (isLooking() && Date.now() < limit) await new Promise((resolve) => setTimeout(resolve, 50));
  if (isLooking()) {
    console.warn("[host] files are still being looked at, so this process is killed.");
    updateStartState({ hasQuit: true });
    process.on("exit", () => process.kill(process.pid, "SIGKILL"));
  }
  process.exit(0);
}

/** Quits in order when the system ends the process. */
export function quitWhenAsked(app: App): void {
  // The start script asks by closing its channel, which also happens when it is killed.
  if (process.channel) process.once("disconnect", app.quit);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, app.quit);
}
