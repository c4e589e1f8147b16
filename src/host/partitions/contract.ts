// Browser profiles (partitions) and their tabs (views), as the core sees them. A partition is a headless browser of its own;
// a view's picture is drawn over a window's page, where the person can take over.
import type { Params } from "../browser/pipe.ts";
import type { Holdable, HostWindow, Off, Rect } from "../host.ts";

export interface Partitions {
  /** One object for each name; the rules of the first call hold. Throws when no browser is installed. */
  open(name: string, rules: PartitionRules): Partition;
}

export interface PartitionRules {
  /** `standard` is what the installed browser sends when it has a window. */
  userAgent(standard: string): string;
  /** Whether a certificate of this host passes although it can't be verified. */
  trustsCertificate(host: string): boolean;
  /** Null cancels it. */
  onDownload(from: View | null, download: { url: string; name: string }): Download | null;
}

export interface Download {
  /** In the person's Downloads folder. A taken name gets a number. */
  name: string;
  /** With the name that the file really has. */
  onEnd(state: "completed" | "cancelled" | "interrupted", name: string): void;
}

export interface Partition {
  /** Returns at once; the browser starts if it has to, and commands wait for the page. */
  createView(): View;
}

/** The order of a navigation: "will-navigate", "load-start", "navigated", "title", "load-stop". All are of the main frame. */
export type ViewEvents = {
  /** Only for what the page itself starts. Holding it back keeps the old page. */
  "will-navigate": (url: string, event: Holdable) => void;
  /** The window is closed unless a listener calls `accept` at once. It outlives its opener. */
  "new-window": (url: string, accept: () => View) => void;
  "load-start": () => void;
  navigated: () => void;
  "in-page": () => void;
  /** The title or the history has changed. */
  title: () => void;
  "load-stop": () => void;
  /** In place of "navigated": the page shows the browser's own notice. */
  "load-failed": () => void;
  /** The page asks the person something, and takes no command until they have answered. */
  question: (message: string) => void;
  /** It was closed, has closed itself, or its browser has ended. */
  gone: () => void;
};

/** A download leaves the old page where it is. */
export type LoadResult = "page" | "download";

export interface View {
  url(): string;
  title(): string;
  isLoading(): boolean;
  canGoBack(): boolean;
  canGoForward(): boolean;
  alive(): boolean;
  /** What the page asks the person just now. */
  question(): string | null;
  /** Settles when the page is there, or with the reason why the browser did not start. */
  ready(): Promise<void>;
  /** Resolves after the load's last event, with what has come of it. Rejects with a `LoadError`. */
  load(url: string): Promise<LoadResult>;
  stop(): void;
  reload(): void;
  goBack(): void;
  goForward(): void;
  close(): void;
  /** PNG of the visible part. */
  capture(): Promise<Uint8Array>;
  /** `bounds` are in the pixels of the window's page. A window shows one view at a time. */
  show(window: HostWindow, bounds: Rect): void;
  hide(): void;
  readonly devtools: ViewDevtools;
  on<Name extends keyof ViewEvents>(event: Name, listener: ViewEvents[Name]): Off;
}

/** A session of the DevTools protocol that is the core's alone: detaching it takes nothing from the host. */
export interface ViewDevtools {
  attach(): void;
  detach(): void;
  isAttached(): boolean;
  send(method: string, params?: Params): Promise<Params>;
}
