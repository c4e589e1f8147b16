// Notices when the computer wakes up and how long the person has been away. Only checked if somebody needs it.
import { setTimeout as pause } from "node:timers/promises";
import type { BrowserAccess } from "./browser/access.ts";
import { Emitter } from "./emitter.ts";
import type { Power } from "./host.ts";
import { blockSleep } from "./sleep-blocker.ts";
import { watchWaking } from "./waking.ts";

/** The pause before a page that can't tell is asked again. */
const RETRY_MS = 5000;
/** The browser only tells whether there was any input within this time. */
const IDLE_THRESHOLD_S = 120;

interface Presence {
  idle: boolean;
  locked: boolean;
}

export function createPower(browser: Pick<BrowserAccess, "page">, platform = process.platform): Power {
  const events = new Emitter<{ resume: () => void; unlock: () => void }>();
  let isWatching = false;
  let known: Presence = { idle: false, locked: false };
  let idleSince = 0;

  function watch(): void {
    if (isWatching) return;
    isWatching = true;
    watchWaking(() => events.emit("resume"));
    void followPresence();
  }

  async function followPresence(): Promise<never> {
    for (;;) {
      // Fails if the page is closed or loaded again.
      const seen = await browser
        .page()
        ?.run(nextPresence(known))
        .catch(() => null);
      if (seen) tell(seen as Presence);
      else await pause(RETRY_MS, undefined, { ref: false });
    }
  }

  function tell(seen: Presence): void {
    const before = known;
    known = seen;
    if (seen.idle && !before.idle) idleSince = Date.now() - IDLE_THRESHOLD_S * 1000;
    if (before.locked && !seen.locked) events.emit("unlock");
  }

  return {
    on(event, listener) {
      watch();
      return events.on(event, listener);
    },
    idleSeconds() {
      watch();
      return known.idle ? (Date.now() - idleSince) / 1000 : 0;
    },
    keepAwake: () => blockSleep(platform),
  };
}

/** Resolves as soon as the page sees a change. Null if the page has no permission. */
function nextPresence({ idle, locked }: Presence): string {
  return `(async () => {
    if (!("IdleDetector" in self)) return null;
    // In a browser that was opened by hand, the request below would ask the person for permission.
    const { state } = await navigator.permissions.query({ name: "idle-detection" });
    if (state !== "granted") return null;
    const done = new AbortController();
    const detector = new IdleDetector();
    return new Promise((resolve, reject) => {
      detector.addEventListener("change", () => {
        const seen = { idle: detector.userState === "idle", locked: detector.screenState === "locked" };
        if (seen.idle !== ${idle} || seen.locked !== ${locked}) resolve(seen);
      });
      detector.start({ threshold: ${IDLE_THRESHOLD_S * 1000}, signal: done.signal }).catch(reject);
    }).finally(() => done.abort());
  })()`;
}
