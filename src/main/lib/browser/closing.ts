// Closes tabs and browser sessions. This doesn't wait for operations in the tab, which fail at their next step.
import type { BrowserState } from "@velmora/shared/types/managed-browser.ts";
import type { Browser, BrowserSession, Tab } from "./model.ts";
import { buildState, emit, emitClosed, getDisplayTab, getSession } from "./state.ts";
import { endAgentOperations } from "./time-limits.ts";

/** Only tabs of the agent are closed automatically, so there can be more. */
export const MAX_BROWSER_TABS = 20;

/** Returns null if it was the last tab. */
export function closeTab(browser: Browser, sessionId: string, tabId?: string): BrowserState | null {
  const session = getSession(browser, sessionId);
  removeTab(getDisplayTab(session, tabId));
  return session.tabs.size > 0 ? buildState(session) : null;
}

/** Also called if the page has ended by itself. */
export function removeTab(tab: Tab): void {
  const { session } = tab;
  disposeTab(tab);
  const [first] = session.tabs.keys();
  if (first === undefined) {
    close(session.browser, session.sessionId);
    return;
  }
  if (session.activeTabId === tab.tabId) session.activeTabId = first;
  if (session.agentTabId === tab.tabId) session.agentTabId = null;
  emit(session);
}

export function close(browser: Browser, sessionId: string): void {
  const tabs = [...(browser.sessions.get(sessionId)?.tabs.values() ?? [])];
  browser.sessions.delete(sessionId);
  if (browser.presentation?.sessionId === sessionId) browser.presentation = null;
  for (const tab of tabs) disposeTab(tab);
  emitClosed(browser, sessionId);
}

export function dispose(browser: Browser): void {
  for (const sessionId of [...browser.sessions.keys()]) close(browser, sessionId);
  browser.latestPresentationRevision = 0;
  browser.getOwner = () => null;
}

/** Returns how many tabs were closed. The caller must tell the page of the new state. */
export function reclaimExcessAgentTabs(session: BrowserSession): number {
  const idle = [...session.tabs.values()]
    .filter(
      ({ openedByAgent, tabId }) => openedByAgent && tabId !== session.activeTabId && tabId !== session.agentTabId,
    )
    .sort((a, b) => a.lastActivityAt - b.lastActivityAt)
    .slice(0, Math.max(0, session.tabs.size - MAX_BROWSER_TABS));
  for (const tab of idle) disposeTab(tab);
  return idle.length;
}

function disposeTab(tab: Tab): void {
  // Removed first, so that the page's own "gone" event finds nothing left to do.
  tab.session.tabs.delete(tab.tabId);
  endAgentOperations(tab, tab.session.tabs.size > 0 ? "浏览器标签已被关闭。" : "浏览器已被关闭。");
  clearTimeout(tab.highlightTimer);
  tab.view.devtools.detach();
  tab.view.hide();
  if (tab.view.alive()) tab.view.close();
}
