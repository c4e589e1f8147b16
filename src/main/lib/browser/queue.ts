// A tab's operations run one after another. Those of the agent can be stopped, and hold a lease that keeps their session from
// being pruned.
import type { AgentCall, Browser, BrowserSession, Tab } from "./model.ts";
import { pruneBackgroundSessions } from "./presentation.ts";
import { getOrCreateSession } from "./sessions.ts";
import { assertRiskDisclaimerAcknowledged, getAgentTab, invalidateTabDocument, trace } from "./state.ts";
import { throwIfBrowserOperationAborted, withBrowserCdpTimeout } from "./time-limits.ts";

/** The start of a browser has a limit of its own, so that a slow computer is not taken for a slow site. */
const START_LIMIT_MS = 60_000;

/** An operation at its turn. */
export interface Turn {
  readonly tab: Tab;
  /** Absent for the person's own. */
  readonly signal?: AbortSignal;
}

/** The usual way of an agent operation: to its tab, past the risk notice, into the queue. */
export function inAgentTab<Result>(
  browser: Browser,
  sessionId: string,
  call: AgentCall,
  task: (turn: Turn) => Promise<Result>,
): Promise<Result> {
  const session = getOrCreateSession(browser, sessionId);
  return asAgent(session, call.signal, (signal) => {
    const tab = getAgentTab(session, call.tabId);
    assertRiskDisclaimerAcknowledged(tab);
    return runTabOperation({ tab, signal }, task);
  });
}

/** Holds a lease for just as long as the work lasts, its preparations included. */
export async function asAgent<Result>(
  session: BrowserSession,
  given: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const own = session.agentAbortController.signal;
  session.activeAgentOperationCount++;
  try {
    return await work(given ? AbortSignal.any([given, own]) : own);
  } finally {
    session.activeAgentOperationCount--;
    pruneBackgroundSessions(session.browser);
  }
}

export function runTabOperation<Result>(given: Turn, task: (turn: Turn) => Promise<Result>): Promise<Result> {
  const { tab } = given;
  const ending = new AbortController();
  const signal = given.signal && AbortSignal.any([given.signal, ending.signal]);
  if (signal) tab.agentOperations.add(ending);
  const step = tab.commandTail
    .then(async () => {
      await withBrowserCdpTimeout(() => tab.view.ready(), "Target.createTarget", START_LIMIT_MS, signal);
      throwIfBrowserOperationAborted(signal);
      return task({ tab, signal });
    })
    .finally(() => tab.agentOperations.delete(ending));
  // A failure only reaches the caller of this operation. The next one runs all the same.
  tab.commandTail = step.then(
    () => {},
    () => {},
  );
  return step;
}

/** For the stop of a run. What was sent to the page is not undone. */
export function cancelSession(browser: Browser, sessionId: string): void {
  const session = browser.sessions.get(sessionId);
  if (!session) return;
  session.agentAbortController.abort();
  session.agentAbortController = new AbortController();
  const tab = session.tabs.get(session.agentTabId ?? "");
  if (!tab) return;
  invalidateTabDocument(tab);
  tab.view.stop();
  trace(tab, "tab", "Agent 已停止浏览器操作；已发送指令的结果未知，请重新观察页面。", "unknown");
}
