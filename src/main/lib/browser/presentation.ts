// Shows at most one tab of all sessions, in the place that the page reports for its panel. If there are too many
// browsers, those that nobody looks at are closed.
import type { BrowserLayout } from "@velmora/shared/types/managed-browser.ts";
import { close } from "./closing.ts";
import type { Browser, BrowserSession, Tab } from "./model.ts";
import { emit, getDisplayTab, getLiveOwner, getSession } from "./state.ts";

const MAX_BACKGROUND_BROWSER_SESSIONS = 8;
const TOO_SMALL = 4;

export function setLayout(browser: Browser, report: BrowserLayout): void {
  const { sessionId, revision, bounds } = report;
  const session = browser.sessions.get(sessionId);
  if (!session || !Number.isSafeInteger(revision) || revision <= session.lastLayoutRevision) return;
  session.lastLayoutRevision = revision;
  session.preserveSessionOnHide = report.preserveSessionOnHide === true;
  const tab = session.tabs.get(report.tabId ?? session.activeTabId);
  if (!tab) return;

  const hasRoom = report.visible && bounds.width > TOO_SMALL && bounds.height > TOO_SMALL;
  if (!hasRoom || !getLiveOwner(browser)?.isVisible()) {
    browser.latestPresentationRevision = Math.max(browser.latestPresentationRevision, revision);
    if (browser.presentation?.tabId === tab.tabId) browser.presentation = null;
    if (hideTabView(tab)) emit(session);
    return;
  }
  // Ignores a request that is older than the latest one, whatever session that was for.
  if (revision <= browser.latestPresentationRevision) return;
  browser.latestPresentationRevision = revision;
  const { round } = Math;
  tab.lastBounds = { x: round(bounds.x), y: round(bounds.y), width: round(bounds.width), height: round(bounds.height) };
  for (const changed of present(tab)) emit(changed);
  pruneBackgroundSessions(browser);
}

export function activateDisplayTab(tab: Tab): void {
  const { session } = tab;
  const previous = session.tabs.get(session.activeTabId);
  tab.lastActivityAt = Date.now();
  session.activeTabId = tab.tabId;
  if (session.browser.presentation?.sessionId === session.sessionId) {
    tab.lastBounds = previous?.lastBounds ?? tab.lastBounds;
    for (const changed of present(tab).add(session)) emit(changed);
  } else {
    for (const other of session.tabs.values()) hideTabView(other);
    emit(session);
  }
}

export function minimize(browser: Browser, sessionId: string): void {
  const session = getSession(browser, sessionId);
  const tab = getDisplayTab(session);
  tab.lastActivityAt = Date.now();
  if (browser.presentation?.sessionId === sessionId) browser.presentation = null;
  session.preserveSessionOnHide = false;
  if (hideTabView(tab)) emit(session);
  pruneBackgroundSessions(browser);
}

export function pruneBackgroundSessions(browser: Browser): void {
  const lastActivityAt = ({ tabs }: BrowserSession) =>
    Math.max(0, ...[...tabs.values()].map((tab) => tab.lastActivityAt));
  const oldestFirst = [...browser.sessions.values()]
    .filter(isBackgroundSession)
    .sort((a, b) => lastActivityAt(a) - lastActivityAt(b));
  for (const { sessionId } of oldestFirst.slice(0, -MAX_BACKGROUND_BROWSER_SESSIONS)) {
    try {
      close(browser, sessionId);
    } catch (error) {
      console.error("[受管浏览器] 回收后台浏览器失败:", error);
    }
  }
}

function isBackgroundSession(session: BrowserSession): boolean {
  const isPresented = session.browser.presentation?.sessionId === session.sessionId;
  if (isPresented || session.preserveSessionOnHide || session.activeAgentOperationCount > 0) return false;
  return [...session.tabs.values()].every(({ state }) => !state.visible);
}

/** Shows this tab and hides all others. Returns the sessions whose state has changed. */
function present(tab: Tab): Set<BrowserSession> {
  const { session, tabId, view, lastBounds } = tab;
  const { browser, sessionId } = session;
  const changed = new Set<BrowserSession>();
  for (const each of browser.sessions.values()) {
    for (const other of each.tabs.values()) if (other !== tab && hideTabView(other)) changed.add(each);
  }
  const owner = getLiveOwner(browser);
  const isShown = Boolean(lastBounds && owner?.isVisible() && view.alive());
  if (isShown) view.show(owner!, lastBounds!);
  else view.hide();
  if (tab.state.visible !== isShown) changed.add(session);
  tab.state.visible = isShown;
  browser.presentation = isShown ? { sessionId, tabId } : null;
  return changed;
}

/** Returns whether it was visible. */
function hideTabView({ view, state }: Tab): boolean {
  const wasVisible = state.visible;
  view.hide();
  state.visible = false;
  return wasVisible;
}
