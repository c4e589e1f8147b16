// Runs the operations of a tab one after another. Those of the agent can be stopped, and keep their session from being
// closed automatically.
import type { AgentCall, Browser, BrowserSession, Tab } from "./model.ts";
import { pruneBackgroundSessions } from "./presentation.ts";
import { getOrCreateSession } from "./sessions.ts";
import { assertRiskDisclaimerAcknowledged, getAgentTab, invalidateTabDocument, trace } from "./state.ts";
import { throwIfBrowserOperationAborted, withBrowserCdpTimeout } from "./time-limits.ts";

/** Separate from the limit for loading pages, so that a slow computer isn't taken for a slow site. */
const START_LIMIT_MS = 60_000;

/** An operation that is running now. */
export interface Operation {
  readonly tab: Tab;
  /** Absent for operations of the person. */
  readonly signal?: AbortSignal;
}

/** Runs an operation of the agent: checks the notice about risks, and waits until the tab is free. */
export function inAgentTab<Result>(
  browser: Browser,
  sessionId: string,
  call: AgentCall,
  task: (operation: Operation) => Promise<Result>,
): Promise<Result> {
  const session = getOrCreateSession(browser, sessionId);
  return asAgent(session, call.signal, (signal) => {
    const tab = getAgentTab(session, call.tabId);
    assertRiskDisclaimerAcknowledged(tab);
    return runTabOperation({ tab, signal }, task);
  });
}

/** Keeps the session from being closed until the work is done, including its preparations. */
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

export function runTabOperation<Result>(
  given: Operation,
  task: (operation: Operation) => Promise<Result>,
): Promise<Result> {
  const { tab } = given;
  const ending = new AbortController();
  const signal = given.signal && AbortSignal.any([given.signal, ending.signal]);
  if (signal) tab.agentOperations.add(ending);
  return tab
    .inOrder(async () => {
      await withBrowserCdpTimeout(() => tab.view.ready(), "Target.createTarget", START_LIMIT_MS, signal);
      throwIfBrowserOperationAborted(signal);
      return task({ tab, signal });
    })
    .finally(() => tab.agentOperations.delete(ending));
}

/** Called when a run is stopped. What was already sent to the page isn't undone. */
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
