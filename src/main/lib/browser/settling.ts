// Waits until a page has come to rest after a step, so that the agent sees its effect and not the state in between.
import { setTimeout as pause } from "node:timers/promises";
import type { Params } from "../../../host/browser/pipe.ts";
import type { Off } from "../../../host/host.ts";
import { cdp } from "./cdp.ts";
import type { Tab } from "./model.ts";
import type { Operation } from "./queue.ts";
import { buildBrowserQuietExpression } from "./rules/scripts.ts";
import { throwIfBrowserOperationAborted } from "./time-limits.ts";

const POLL_MS = 50;
/** Some requests only end when there is something new, which may be never. */
const REQUESTS_LIMIT_MS = 4000;
const DOCUMENT_LIMIT_MS = 8000;
/** These don't end while the page is open, or change nothing in it. */
const UNAWAITED = ["EventSource", "WebSocket", "Media", "Ping", "Prefetch"];
const QUIET = { expression: buildBrowserQuietExpression(), awaitPromise: true };

/** The requests that a page has made since a step began. */
export class Effects {
  readonly #tab: Tab;
  /** The frame for which each was made. */
  readonly #pending = new Map<unknown, string>();
  readonly #offs: Promise<Off>[];

  constructor(tab: Tab) {
    this.#tab = tab;
    const { devtools } = tab.view;
    const end = ({ requestId }: Params) => void this.#pending.delete(requestId);
    this.#offs = [
      devtools.on("Network.requestWillBeSent", ({ requestId, type, frameId }) => {
        if (!UNAWAITED.includes(String(type))) this.#pending.set(requestId, String(frameId));
      }),
      devtools.on("Network.loadingFinished", end),
      devtools.on("Network.loadingFailed", end),
    ];
    tab.followedSteps++;
    // If the page doesn't answer, the step itself says so.
    devtools.send("Network.enable", { maxTotalBufferSize: 0 }).catch(() => {});
  }

  /** Whether the page still waits for an answer. `since` is when its document was loaded. */
  async isWaiting(since: number): Promise<boolean> {
    if (Date.now() - since > REQUESTS_LIMIT_MS) return false;
    for (const [request, frameId] of this.#pending) {
      // The document of another site has moved to its own process, which alone hears of its end.
      if (await this.#tab.view.devtools.hasProcess(frameId)) this.#pending.delete(request);
    }
    return this.#pending.size > 0 || this.#tab.session.downloads.some(({ state }) => state === "running");
  }

  async end(): Promise<void> {
    for (const off of await Promise.all(this.#offs)) off();
    if (--this.#tab.followedSteps === 0) this.#tab.view.devtools.send("Network.disable").catch(() => {});
  }
}

/** Without `effects`, the page has only just been opened. */
export async function settle(operation: Operation, effects: Effects | null): Promise<void> {
  const { tab, signal } = operation;
  const began = Date.now();
  let loadedAt = began;
  async function isBusy(): Promise<boolean> {
    const isLoading = tab.document === "awaited" || tab.view.isLoading();
    if (isLoading) loadedAt = Date.now();
    if (isLoading) return loadedAt - began < DOCUMENT_LIMIT_MS;
    return (await effects?.isWaiting(loadedAt)) ?? false;
  }
  do {
    while (tab.view.alive() && (await isBusy())) {
      await pause(POLL_MS);
      throwIfBrowserOperationAborted(signal);
    }
    // Fails if the document is replaced meanwhile. Then the new one is waited for.
    await cdp(operation, "Runtime.evaluate", QUIET).catch(() => {});
    throwIfBrowserOperationAborted(signal);
  } while (tab.view.alive() && (await isBusy()));
}
