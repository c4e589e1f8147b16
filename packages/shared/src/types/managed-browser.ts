// The browser of a session inside the program. The agent controls it while the user watches, and the user can take
// over.

export interface BrowserTab {
  tabId: string;
  url: string;
  title: string;
  loading: boolean;
  openedByAgent: boolean;
  openedByPopup: boolean;
}

/** Something that was done in the browser. */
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

  // The next ones describe the active tab
  url: string;
  title: string;
  loading: boolean;
  visible: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** True if the tab shows one of the session's own files, or a page from this computer. */
  localPreview: boolean;
  /** True if the agent waits until the person has answered the notice about risks. */
  awaitsConsent: boolean;

  /** The latest entries. The newest one is at the end. */
  trace: BrowserTraceItem[];
  activity: BrowserTraceItem | null;
}

/** Sent instead of a state when the browser of a session has ended. */
export interface BrowserClosedNotice {
  sessionId: string;
  closed: true;
}

/** The place on the page where the browser's picture is shown. */
export interface BrowserLayout {
  sessionId: string;
  /** If absent, the active tab is meant. */
  tabId?: string;
  /** Increases with each report of the page. */
  revision: number;
  visible: boolean;
  /** True if the picture is only hidden for a while, so that the browser stays open. */
  preserveSessionOnHide?: boolean;
  /** The position and size in CSS pixels of the page, rounded. */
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
