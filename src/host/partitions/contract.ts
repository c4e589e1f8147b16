// Profiles of the managed browser (partitions) and their tabs (views). A partition is a headless browser of its own.
// The picture of a view is drawn above a window's page, where people can use it.
import type { Params } from "../browser/pipe.ts";
import type { Holdable, HostWindow, Off, Rect } from "../host.ts";

export interface Partitions {
  /** Returns the same object for the same name, with the rules of the first call. Throws if no browser is installed. */
  open(name: string, rules: PartitionRules): Partition;
}

export interface PartitionRules {
  /** `standard` is the user agent of the installed browser. */
  userAgent(standard: string): string;
  /** Whether to accept a certificate of this host that can't be verified. */
  trustsCertificate(host: string): boolean;
  /** Returning null cancels the download. */
  onDownload(from: View | null, download: { url: string; name: string }): Download | null;
}

export interface Download {
  /** The name in the person's Downloads folder. If it is taken, a number is added. */
  name: string;
  /** `file` is the path of the file. Absent if it isn't complete. */
  onEnd(state: "completed" | "cancelled" | "interrupted", file?: string): void;
}

export interface Partition {
  /** Returns at once. The browser is started if necessary, and commands wait for the page. */
  createView(): View;
}

/**
 * The events of the main frame. During a navigation, they come in this order: "will-navigate", "load-start",
 * "navigated", "title", "load-stop".
 */
export type ViewEvents = {
  /** Only if the page itself begins the navigation. If a listener holds it back, the old page stays. */
  "will-navigate": (url: string, event: Holdable) => void;
  /**
   * The new window is closed unless a listener calls `accept` immediately. It stays open if the page that has opened it
   * is closed.
   */
  "new-window": (url: string, accept: () => View) => void;
  "load-start": () => void;
  navigated: () => void;
  "in-page": () => void;
  /** The title or the history has changed. */
  title: () => void;
  "load-stop": () => void;
  /** Comes instead of "navigated" if the browser shows an error page. */
  "load-failed": () => void;
  /** The page shows a dialog, and can't run any command until the person has answered. */
  question: (message: string) => void;
  /** The page is about to show a dialog and isn't seen. A listener can still show it. */
  "question-unseen": () => void;
  /** Nobody sees the page, so its dialog was closed without a yes. */
  "question-dismissed": (message: string, hadChoice: boolean) => void;
  /** The page wants files, and the person hasn't asked for that. Without an answer, it gets none. */
  "file-chooser": (chooser: FileWish) => void;
  /** The view was closed, or the browser has ended. */
  gone: () => void;
};

export interface FileWish {
  isMultiple: boolean;
  /** The origin of the document that gets the files. Empty if it has none. */
  site(): Promise<string>;
  /** False if the page hasn't got the files. */
  choose(files: readonly string[]): Promise<boolean>;
}

/** If the address is a download, the old page stays. */
export type LoadResult = "page" | "download";

export interface View {
  url(): string;
  title(): string;
  isLoading(): boolean;
  canGoBack(): boolean;
  canGoForward(): boolean;
  alive(): boolean;
  /** The text of the page's open dialog. Null if there is none. */
  question(): string | null;
  /** Resolves when the page is there. Rejects with the reason if the browser could not start. */
  ready(): Promise<void>;
  /** Resolves with the result after the last event of loading. Rejects with a `LoadError`. */
  load(url: string): Promise<LoadResult>;
  stop(): void;
  reload(): void;
  goBack(): void;
  goForward(): void;
  close(): void;
  /** A PNG of the visible part. */
  capture(): Promise<Uint8Array>;
  /** `bounds` are in pixels of the window's page. A window can only show one view at a time. */
  show(window: HostWindow, bounds: Rect): void;
  hide(): void;
  readonly devtools: ViewDevtools;
  on<Name extends keyof ViewEvents>(event: Name, listener: ViewEvents[Name]): Off;
}

/** A connection through the DevTools protocol that only the core uses. Closing it doesn't affect the host's own. */
export interface ViewDevtools {
  attach(): void;
  detach(): void;
  isAttached(): boolean;
  /** Whether the frame is of another site, and so has a process of its own. All other frames belong to the page. */
  hasProcess(frameId: string): Promise<boolean>;
  /** `frameId` names a frame that has a process of its own. */
  send(method: string, params?: Params, frameId?: string): Promise<Params>;
  /** The page's own events, until the connection is closed. */
  on(event: string, listener: (params: Params) => void): Promise<Off>;
}
