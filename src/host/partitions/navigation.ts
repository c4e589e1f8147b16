// The address of a view, and the navigation to others. The state is updated before an event is sent, and loading ends
// only after its last event. A later event would make invalid what the core has just read from the page.
import { setTimeout as pause } from "node:timers/promises";
import { askListeners, type Emitter } from "../emitter.ts";
import type { LocalFiles } from "../host.ts";
import { ABORTED, isLoadableAddress, LoadError } from "./addresses.ts";
import { BROWSER_WORDS } from "./browser-words.ts";
import type { LoadResult, PartitionRules, ViewEvents } from "./contract.ts";
import { type TargetSession, VIEW_CLOSED } from "./target-session.ts";

/** If a page takes longer for a trivial answer, a script is blocking it. It would never let another page load. */
const STUCK_MS = 1000;

export interface Mirror {
  url: string;
  title: string;
  isLoading: boolean;
  /** The ids of entries in the history. */
  backId?: number;
  forwardId?: number;
}

interface Load extends PromiseWithResolvers<LoadResult> {
  /** The documents that have arrived since loading began. "" stands for a navigation within a document. */
  arrived: Set<string>;
  /** The document that is expected. Known when the browser has answered. */
  awaited?: string;
  isDownload?: boolean;
  failure?: string;
  certificateError?: string;
}

interface NavigateAnswer {
  loaderId?: string;
  errorText?: string;
  isDownload?: boolean;
}

interface History {
  currentIndex: number;
  entries: { id: number; url: string; title: string }[];
}

export interface NavigationOptions {
  mirror: Mirror;
  events: Emitter<ViewEvents>;
  files: Pick<LocalFiles, "toPage" | "fromPage">;
  rules: Pick<PartitionRules, "trustsCertificate">;
}

export class Navigation {
  /** The address for which the page has just requested a new window. */
  wantedWindow: string | null = null;
  readonly #page: TargetSession;
  readonly #options: NavigationOptions;
  readonly #mirror: Mirror;
  #load: Load | null = null;
  #starts = 0;
  #isRefused = false;

  constructor(page: TargetSession, options: NavigationOptions) {
    this.#page = page;
    this.#options = options;
    this.#mirror = options.mirror;
    this.#followMainFrame();
    this.#guard();
  }

  prepare(): Promise<unknown> {
    const page = this.#page;
    return Promise.all([
      page.send("Page.enable"),
      page.send("Log.enable"),
      page.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
      page.send("Security.enable"),
      page.send("Security.setOverrideCertificateErrors", { override: true }),
    ]);
  }

  load(url: string): Promise<LoadResult> {
    if (!isLoadableAddress(url)) return Promise.reject(new LoadError("net::ERR_DISALLOWED_URL_SCHEME"));
    this.#abandonLoad();
    const load: Load = { ...Promise.withResolvers<LoadResult>(), arrived: new Set() };
    this.#load = load;
    this.#navigate(load, this.#options.files.toPage(url)).catch(load.reject);
    return load.promise;
  }

  stop(): void {
    this.#abandonLoad();
    this.#page.tell("Page.stopLoading");
  }

  async reload(): Promise<void> {
    await this.#leave();
    this.#page.tell("Page.reload");
  }

  async goTo(entryId: number | undefined): Promise<void> {
    if (entryId === undefined) return;
    await this.#leave();
    this.#page.tell("Page.navigateToHistoryEntry", { entryId });
  }

  setTitle(title: string): void {
    if (title === this.#mirror.title) return;
    this.#mirror.title = title;
    this.#options.events.emit("title");
  }

  end(): void {
    this.#load?.reject(new Error(VIEW_CLOSED));
    this.#load = null;
  }

  async #navigate(load: Load, url: string): Promise<void> {
    await this.#wake();
    if (this.#load !== load) return;
    load.arrived.clear();
    const { loaderId = "", errorText, isDownload } = await this.#page.send<NavigateAnswer>("Page.navigate", { url });
    if (this.#load !== load) return;
    load.isDownload = isDownload;
    load.failure = errorText === ABORTED ? (load.certificateError ?? ABORTED) : errorText;
    load.awaited = loaderId;
    // After other errors, a document arrives, which is the browser's error page.
    if (errorText === ABORTED) load.arrived.add(loaderId);
    this.#settleLoad();
  }

  #settleLoad(): void {
    const load = this.#load;
    if (load?.awaited === undefined || !load.arrived.has(load.awaited) || this.#mirror.isLoading) return;
    this.#load = null;
    if (load.isDownload) load.resolve("download");
    else if (load.failure) load.reject(new LoadError(load.failure));
    else load.resolve("page");
  }

  #abandonLoad(): void {
    this.#load?.reject(new LoadError(ABORTED));
    this.#load = null;
  }

  async #leave(): Promise<void> {
    this.#abandonLoad();
    await this.#wake();
  }

  async #wake(): Promise<void> {
    this.#isRefused = false;
    // While a document is being loaded, the browser delays all commands to the page.
    if (this.#mirror.isLoading) this.#page.tell("Page.stopLoading");
    const answered = this.#page.send("Runtime.getIsolateId").then(
      () => true,
      () => true,
    );
    if (await Promise.race([answered, pause(STUCK_MS, false, { ref: false })])) return;
    this.#page.tell("Runtime.terminateExecution");
    await Promise.race([answered, pause(STUCK_MS, false, { ref: false })]);
  }

  #followMainFrame(): void {
    const page = this.#page;
    const { events, files } = this.#options;
    const mirror = this.#mirror;
    const onMain = (event: string, listener: (params: { url: string }) => void) =>
      page.on<{ frameId: string; url: string }>(event, (params) => {
        if (params.frameId === page.targetId) return listener(params);
      });

    onMain("Page.frameStartedLoading", () => {
      this.#starts++;
      mirror.isLoading = true;
      events.emit("load-start");
    });
    page.on<{ frame: Record<"id" | "loaderId" | "url", string> & Partial<Record<string, string>> }>(
      "Page.frameNavigated",
      ({ frame }) => {
        if (frame.id !== page.targetId) return;
        mirror.url = files.fromPage(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ""));
        mirror.title = "";
        this.#load?.arrived.add(frame.loaderId);
        events.emit(frame.unreachableUrl ? "load-failed" : "navigated");
        void this.#readHistory();
      },
    );
    onMain("Page.navigatedWithinDocument", ({ url }) => {
      mirror.url = files.fromPage(url);
      this.#load?.arrived.add("");
      events.emit("in-page");
      void this.#readHistory();
    });
    onMain("Page.frameStoppedLoading", () => this.#onStopped());
    page.on("Inspector.targetCrashed", () => {
      this.#abandonLoad();
      void this.#onStopped();
    });
  }

  async #onStopped(): Promise<void> {
    const starts = this.#starts;
    await this.#readHistory();
    if (starts !== this.#starts) return;
    if (this.#mirror.isLoading) {
      this.#mirror.isLoading = false;
      this.#options.events.emit("load-stop");
    }
    this.#settleLoad();
  }

  async #readHistory(): Promise<void> {
    // Fails while a document is being replaced. The history is read again afterwards.
    const history = await this.#page.send<History>("Page.getNavigationHistory").catch(() => null);
    if (!history) return;
    const { entries, currentIndex } = history;
    // Leaves out the empty page with which every tab begins.
    const first = entries[0]?.url === "about:blank" ? 1 : 0;
    const backId = currentIndex > first ? entries[currentIndex - 1]?.id : undefined;
    const forwardId = entries[currentIndex + 1]?.id;
    const mirror = this.#mirror;
    const title = mirror.title || (entries[currentIndex]?.title ?? "");
    if (backId === mirror.backId && forwardId === mirror.forwardId && title === mirror.title) return;
    Object.assign(mirror, { backId, forwardId, title });
    this.#options.events.emit("title");
  }

  #guard(): void {
    const page = this.#page;
    const { events, files, rules } = this.#options;
    const isRefused = (url: string) =>
      askListeners((event) => events.emit("will-navigate", files.fromPage(url), event));

    page.on<{ url: string }>("Page.windowOpen", ({ url }) => this.#wantWindow(url));
    page.on<{ frameId: string; url: string; disposition: string }>("Page.frameRequestedNavigation", (wish) => {
      if (wish.disposition === "newTab" || wish.disposition === "newWindow") return this.#wantWindow(wish.url);
      if (wish.frameId !== page.targetId || wish.disposition !== "currentTab") return;
      // An empty window and a link with a script don't load anything.
      if (!wish.url || wish.url.startsWith("javascript:")) return;
      const refused = isRefused(wish.url);
      const makesRequest = /^https?:/.test(wish.url);
      this.#isRefused = refused && makesRequest;
      if (refused && !makesRequest) page.tell("Page.stopLoading");
    });
    page.on<{ requestId: string; frameId: string }>("Fetch.requestPaused", ({ requestId, frameId }) => {
      if (frameId !== page.targetId || !this.#isRefused) return page.tell("Fetch.continueRequest", { requestId });
      this.#isRefused = false;
      page.tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    });
    page.on<{ entry: { source: string; text: string } }>("Log.entryAdded", ({ entry }) => {
      const url = entry.source === "security" && BROWSER_WORDS.localRefused.exec(entry.text)?.[1];
      // Tells the core of the refused address as well.
      if (url) isRefused(url);
    });
    page.on<{ eventId: number; errorType: string; requestURL: string }>("Security.certificateError", (error) => {
      const isTrusted = rules.trustsCertificate(URL.parse(error.requestURL)?.hostname ?? "");
      // Remembered here, since the load itself only reports that it was cancelled.
      if (!isTrusted && this.#load) this.#load.certificateError = `net::${error.errorType}`;
      page.tell("Security.handleCertificateError", {
        eventId: error.eventId,
        action: isTrusted ? "continue" : "cancel",
      });
    });
  }

  #wantWindow(url: string): void {
    this.wantedWindow = this.#options.files.fromPage(url);
  }
}
