// What the controller holds: a browser session for each agent session that browses, and its tabs.
import type { BrowserState, BrowserTraceItem } from "@velmora/shared/types/managed-browser.ts";
import type { HostWindow, Rect } from "../../../host/host.ts";
import type { Partition, Partitions, View } from "../../../host/partitions/contract.ts";
import type { SearchOrigins } from "./rules/destinations.ts";
import type { BrowserSessionConfigs } from "./session-configs.ts";

export interface Browser {
  readonly partitions: Partitions;
  readonly version: string;
  readonly platform: NodeJS.Platform;
  readonly searchOrigins: SearchOrigins;
  /** The main window as it is now. Tabs outlive its reload and its reopening. */
  getOwner(): HostWindow | null;
  readonly configs: BrowserSessionConfigs;
  readonly sessions: Map<string, BrowserSession>;
  /** The one tab that is on screen. */
  presentation: { sessionId: string; tabId: string } | null;
  /** Of the newest report that showed or hid a view, in any session. */
  latestPresentationRevision: number;
}

export interface BrowserSession {
  readonly browser: Browser;
  readonly sessionId: string;
  readonly partition: Partition;
  readonly tabs: Map<string, Tab>;
  /** The tab that the person sees. */
  activeTabId: string;
  /** The default target of the agent. */
  agentTabId: string | null;
  /** Replaced at every stop, so that it never reaches a later run. */
  agentAbortController: AbortController;
  /** Agent operations that wait or run. While there is one, the session is not pruned. */
  activeAgentOperationCount: number;
  preserveSessionOnHide: boolean;
  ledger: BrowserTraceItem[];
  lastLayoutRevision: number;
}

export interface Tab {
  readonly session: BrowserSession;
  readonly tabId: string;
  readonly view: View;
  readonly state: Pick<BrowserState, "url" | "title" | "loading" | "visible" | "canGoBack" | "canGoForward">;
  readonly refs: Map<string, BrowserElementRef>;
  /** Advances whenever the document may have changed; references hold for one generation. */
  generation: number;
  /** While the next document is awaited the page answers no command. It is overdue once its load has timed out. */
  document: "there" | "awaited" | "overdue";
  /** Settles after the last queued operation, and never fails. */
  commandTail: Promise<unknown>;
  /** Ends the agent's operations that run or wait here, with the reason that the agent reads. */
  readonly agentOperations: Set<AbortController>;
  /** Counts the person's wishes for another page: only the last one is fulfilled. */
  lastWish: number;
  /** One of them waits for the agent. */
  isPersonWaiting: boolean;
  isLocalPreview: boolean;
  readonly openedByAgent: boolean;
  readonly openedByPopup: boolean;
  lastActivityAt: number;
  lastBounds?: Rect;
  highlightTimer?: NodeJS.Timeout;
}

export interface BrowserElementRef {
  backendNodeId: number;
  /** Names it in the trace. */
  label: string;
  editable: boolean;
}

/** Where an agent operation acts, and what stops it. */
export interface AgentCall {
  /** The agent's working tab when absent. */
  tabId?: string;
  signal?: AbortSignal;
}
