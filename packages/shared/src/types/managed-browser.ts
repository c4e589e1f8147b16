// The in-app browser of a session, which the agent drives while the user watches and can take over.

export interface BrowserTab {
  tabId: string;
  url: string;
  title: string;
  loading: boolean;
  openedByAgent: boolean;
  openedByPopup: boolean;
}

/** One thing that was done in the browser. */
export interface BrowserTraceItem {
  id: string;
  action: string;
  /** One sentence for the user. */
  summary: string;
  at: number;
  success: boolean;
  status: "dispatched" | "verified" | "failed" | "unknown";
  tabId: string;
  domain: string | null;
  executionSource: BrowserExecutionSource;
}

export type BrowserExecutionSource = "user" | "automation" | "delegation";

export interface BrowserState {
  sessionId: string;
  executionSource: BrowserExecutionSource;
  /** The tab that the user sees. */
  activeTabId: string;
  /** The tab in which the agent works. */
  agentTabId: string | null;
  tabs: BrowserTab[];

  // Of the active tab
  url: string;
  title: string;
  loading: boolean;
  visible: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** It shows a page of the session's own files, or one from this computer. */
  localPreview: boolean;
  /** The agent waits for the person's answer to the notice about risks. */
  awaitsConsent: boolean;

  /** The newest entries, newest last. */
  trace: BrowserTraceItem[];
  activity: BrowserTraceItem | null;
}

/** Comes in place of a state when a session's browser has ended. */
export interface BrowserClosedNotice {
  sessionId: string;
  closed: true;
}

/** Where the page has room for the browser's picture. */
export interface BrowserLayout {
  sessionId: string;
  /** The active tab when absent. */
  tabId?: string;
  /** Grows with every report of the page. */
  revision: number;
  visible: boolean;
  /** The picture is hidden only for a while: keep the browser open. */
  preserveSessionOnHide?: boolean;
  /** In the page's CSS pixels, rounded. */
  bounds: { x: number; y: number; width: number; height: number };
}

export interface BrowserTabInput {
  sessionId: string;
  tabId: string;
}

export interface CreateBrowserTabInput {
  sessionId: string;
  url?: string;
}

export interface NavigateBrowserInput {
  sessionId: string;
  /** An address or a search, as the user typed it. */
  url: string;
  tabId?: string;
}
