// The controller's state: a browser session for each agent session that uses the browser, and its tabs.
import type { BrowserState, BrowserTraceItem } from "@velmora/shared/types/managed-browser.ts";
import type { InOrder } from "@velmora/shared/utils/one-at-a-time.ts";
import type { HostWindow, Rect } from "../../../host/host.ts";
import type { Download, Partition, Partitions, View } from "../../../host/partitions/contract.ts";
import type { SearchOrigins } from "./rules/destinations.ts";
import type { FrameProcess } from "./rules/page-tree.ts";
import type { BrowserSessionConfigs } from "./session-configs.ts";

export interface Browser {
  readonly partitions: Partitions;
  readonly version: string;
  readonly platform: NodeJS.Platform;
  readonly searchOrigins: SearchOrigins;
  /** Returns the present main window, since tabs stay when it is reloaded or opened again. */
  getOwner(): HostWindow | null;
  readonly configs: BrowserSessionConfigs;
  readonly sessions: Map<string, BrowserSession>;
  /** The only tab that is shown. */
  presentation: { sessionId: string; tabId: string } | null;
  /** The number of the latest request to show or hide a view, in any session. */
  latestPresentationRevision: number;
}

export interface BrowserSession {
  readonly browser: Browser;
  readonly sessionId: string;
  readonly partition: Partition;
  readonly tabs: Map<string, Tab>;
  /** The tab that the person sees. */
  activeTabId: string;
  /** The tab that the agent uses by default. */
  agentTabId: string | null;
  /** Replaced after each stop, so that a stop never affects a later run. */
  agentAbortController: AbortController;
  /**
   * How many operations of the agent are waiting or running. Until there are none, the session isn't closed
   * automatically.
   */
  activeAgentOperationCount: number;
  preserveSessionOnHide: boolean;
  awaitsConsent: boolean;
  ledger: BrowserTraceItem[];
  readonly downloads: BrowserDownload[];
  /** What the agent has to be told with its next answer. */
  readonly notes: BrowserNews[];
  lastLayoutRevision: number;
}

/** What a page has given stands in fields of its own, so that it can't be taken for the program's words. */
export interface BrowserNews {
  event: string;
  pageSays?: string;
  file?: string;
}

export interface BrowserDownload {
  name: string;
  state: "running" | Parameters<Download["onEnd"]>[0];
  /** Its path, when it is complete. */
  file?: string;
  /** The last state that the agent was told of. */
  toldState?: string;
}

export interface Tab {
  readonly session: BrowserSession;
  readonly tabId: string;
  readonly view: View;
  readonly state: Pick<BrowserState, "url" | "title" | "loading" | "visible" | "canGoBack" | "canGoForward">;
  readonly refs: Map<string, BrowserElementRef>;
  /** True while something is loaded that may replace the page. If it is a download, the references are valid again. */
  areRefsHeld: boolean;
  /** What the agent was shown of the present document, by its elements. */
  readonly shown: Map<string, ShownElement>;
  /** How many references the present generation has got. */
  refCount: number;
  /** Increased whenever the document may be about to change, which ends the agent's step. */
  generation: number;
  /** While the next document is "awaited", the page answers no command. "overdue" means that loading has timed out. */
  document: "there" | "awaited" | "overdue";
  /** For the operations of this tab. */
  readonly inOrder: InOrder;
  /** Stops the agent's operations in this tab, with the reason that the agent is told. */
  readonly agentOperations: Set<AbortController>;
  /** How many steps whose requests are followed. They can lie within each other. */
  followedSteps: number;
  /** Counts the person's requests for another page, since only the last one is carried out. */
  lastWish: number;
  /** True if such a request waits for the agent. */
  isPersonWaiting: boolean;
  isLocalPreview: boolean;
  readonly openedByAgent: boolean;
  readonly openedByPopup: boolean;
  lastActivityAt: number;
  lastBounds?: Rect;
  highlightTimer?: NodeJS.Timeout;
}

export interface ShownElement {
  ref?: string;
  place: ElementPlace;
  name: string;
  /** How it was described. */
  text: string;
}

export interface ElementPlace {
  backendNodeId: number;
  /** Absent for elements of the page's own process. */
  process?: FrameProcess;
}

export interface BrowserElementRef extends ElementPlace {
  /** The elements of the frames around it, from the inside out. */
  frames: readonly FrameProcess["owner"][];
  role: string;
  name: string;
  /** By which it is known when prices and times in the name have changed. */
  lastingName: string;
  seenAt: number;
  /** Describes the element in the trace. */
  label: string;
  editable: boolean;
  /** By which its row is known, if there are others with the same role and name. */
  marks: KnownText[];
  /** All that stood beside it. If it stands beside another one by now, the element was used again for a new row. */
  beside: KnownText[];
}

export interface KnownText {
  text: string;
  /** Of the nodes that show it. Empty if it is a tooltip. */
  places: ElementPlace[];
}

/** The tab for an operation of the agent, and the signal that stops it. */
export interface AgentCall {
  /** The agent's present tab by default. */
  tabId?: string;
  signal?: AbortSignal;
}
