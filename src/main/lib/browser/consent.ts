// Waits until the person has read the notice about risks, which the panel shows when the agent first needs a web page.
import { setTimeout as pause } from "node:timers/promises";
import type { Browser, BrowserSession } from "./model.ts";
import { emit, getLiveOwner, isRiskAcknowledged } from "./state.ts";

const POLL_MS = 300;
/** Whoever has sent the message from elsewhere can't see the notice. */
const LIMIT_MS = 10 * 60_000;

/** "absent" if nobody can see the notice or answers it. */
export type Consent = "given" | "refused" | "absent";

export async function waitForConsent(browser: Browser, sessionId: string, signal?: AbortSignal): Promise<Consent> {
  const session = browser.sessions.get(sessionId);
  if (!session) return "absent";
  const deadline = Date.now() + LIMIT_MS;
  tell(session, true);
  try {
    while (!isRiskAcknowledged()) {
      if (!getLiveOwner(browser)?.isVisible() || Date.now() > deadline) return "absent";
      // A person who doesn't want to use the browser closes it.
      if (browser.sessions.get(sessionId) !== session) return "refused";
      await pause(POLL_MS, undefined, { signal });
    }
    return "given";
  } finally {
    tell(session, false);
  }
}

function tell(session: BrowserSession, awaitsConsent: boolean): void {
  session.awaitsConsent = awaitsConsent;
  emit(session);
}
