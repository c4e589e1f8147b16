// Creates browser sessions and tabs, and controls what their pages can do by themselves.
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import { isLoadableAddress } from "../../../host/partitions/addresses.ts";
import type { View } from "../../../host/partitions/contract.ts";
import { removeTab } from "./closing.ts";
import { routeDownload } from "./downloads.ts";
import type { Browser, BrowserSession, Tab } from "./model.ts";
import { activateDisplayTab } from "./presentation.ts";
import {
  isSupportedBrowserPopupUrl,
  isTransientBrowserPopupUrl,
  shouldTrustUnverifiedBrowserCertificate,
} from "./rules/destinations.ts";
import { buildPersistentBrowserPartition, buildVelmoraBrowserUserAgent } from "./rules/identity.ts";
import {
  emit,
  getLiveOwner,
  invalidateTabDocument,
  isManagedTabCurrent,
  randomDigits,
  trace,
  updateNavigationState,
} from "./state.ts";
import { describeDismissal, describeQuestion, endAgentOperations } from "./time-limits.ts";

const WANTS_FILES = "网页在等待选择文件：用 BrowserUpload 传入这个按钮的 ref 和文件路径。";

/** Who has opened the tab. Previews belong to the agent, and popups to the page that has opened them. */
export type TabKind = "user" | "agent" | "preview" | { popup: View };

/** Returns a session with at least one tab. The new state opens the panel. */
export function getOrCreateSession(browser: Browser, sessionId: string, firstTab: TabKind = "agent"): BrowserSession {
  const session = takeSession(browser, sessionId);
  if (session.tabs.size === 0) createTab(session, firstTab);
  emit(session);
  return session;
}

/** A new session has no tab yet, so the caller must create one at once. */
export function takeSession(browser: Browser, sessionId: string): BrowserSession {
  const known = browser.sessions.get(sessionId);
  if (known) return known;
  if (!getLiveOwner(browser)) throw new Error("主窗口尚未就绪，无法创建内置浏览器。");
  const name = buildPersistentBrowserPartition(browser.configs.get(sessionId).profileKey);
  const session: BrowserSession = {
    browser,
    sessionId,
    partition: browser.partitions.open(name, {
      userAgent: (standard) => buildVelmoraBrowserUserAgent(standard, browser.version),
      trustsCertificate: shouldTrustUnverifiedBrowserCertificate,
      onDownload: (from, download) => routeDownload(browser, from, download),
    }),
    tabs: new Map(),
    activeTabId: "",
    agentTabId: null,
    agentAbortController: new AbortController(),
    activeAgentOperationCount: 0,
    preserveSessionOnHide: false,
    awaitsConsent: false,
    ledger: [],
    downloads: [],
    notes: [],
    lastLayoutRevision: 0,
  };
  browser.sessions.set(sessionId, session);
  return session;
}

export function createTab(session: BrowserSession, kind: TabKind): Tab {
  const isPopup = typeof kind === "object";
  if (!isPopup && !getLiveOwner(session.browser)) throw new Error("主窗口尚未就绪，无法创建浏览器标签。");
  const tab: Tab = {
    session,
    tabId: `tab-${Date.now()}-${randomDigits(6)}`,
    view: isPopup ? kind.popup : session.partition.createView(),
    state: { url: "", title: "新建标签页", loading: false, visible: false, canGoBack: false, canGoForward: false },
    refs: new Map(),
    areRefsHeld: false,
    shown: new Map(),
    generation: 0,
    refCount: 0,
    document: "there",
    inOrder: oneAtATime(),
    agentOperations: new Set(),
    followedSteps: 0,
    lastWish: 0,
    isPersonWaiting: false,
    isLocalPreview: kind === "preview",
    openedByAgent: kind === "agent" || kind === "preview",
    openedByPopup: isPopup,
    lastActivityAt: Date.now(),
  };
  guardPage(tab);
  followPage(tab);
  try {
    tab.view.devtools.attach();
  } catch (error) {
    console.error("[受管浏览器] CDP attach 失败:", error);
  }
  session.tabs.set(tab.tabId, tab);
  session.activeTabId ||= tab.tabId;
  if (tab.openedByAgent) session.agentTabId = tab.tabId;
  return tab;
}

function guardPage(tab: Tab): void {
  tab.view.on("new-window", (url, accept) => {
    if (!isSupportedBrowserPopupUrl(url) || !isLoadableAddress(url)) {
      trace(tab, "popup", "已阻止不安全或不受支持的新窗口链接", "failed");
    } else if (isManagedTabCurrent(tab)) {
      const popup = createTab(tab.session, { popup: accept() });
      activateDisplayTab(popup);
      trace(popup, "popup", isTransientBrowserPopupUrl(url) ? "已打开临时新窗口" : "已打开新窗口", "dispatched");
    }
  });
  tab.view.on("will-navigate", (url, event) => {
    tab.generation++;
    if (isLoadableAddress(url)) return;
    event.preventDefault();
    trace(tab, "navigate", "已阻止不安全的页面跳转", "failed");
  });
}

function followPage(tab: Tab): void {
  const { view } = tab;
  view.on("load-start", () => {
    tab.document = "awaited";
    tab.areRefsHeld = true;
    tab.generation++;
    updateNavigationState(tab);
  });
  for (const event of ["navigated", "load-failed"] as const) {
    view.on(event, () => {
      tab.document = "there";
      invalidateTabDocument(tab);
      updateNavigationState(tab);
    });
  }
  view.on("in-page", () => {
    // The document is the same one, and so are its elements. But they may belong to something else by now, such as a
    // button of the next article. So they stay known only if the agent is told at once what has changed.
    if (tab.followedSteps === 0) invalidateTabDocument(tab);
    updateNavigationState(tab);
  });
  view.on("title", () => updateNavigationState(tab));
  view.on("question", (message) => endAgentOperations(tab, describeQuestion(message)));
  view.on("question-unseen", () => {
    const { browser, sessionId, agentTabId } = tab.session;
    // A popup may lie in front of the page that the agent uses.
    if (browser.presentation?.sessionId === sessionId && agentTabId === tab.tabId) activateDisplayTab(tab);
  });
  view.on("question-dismissed", (message, hadChoice) => {
    tab.session.notes.push(describeDismissal(message, hadChoice));
  });
  view.on("file-chooser", () => tab.session.notes.push({ event: WANTS_FILES }));
  view.on("load-stop", () => {
    tab.document = "there";
    tab.areRefsHeld = false;
    updateNavigationState(tab);
  });
  view.on("gone", () => {
    if (isManagedTabCurrent(tab)) removeTab(tab);
  });
}
