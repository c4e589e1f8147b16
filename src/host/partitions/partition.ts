// A profile. Its browser runs while there is a view or a download, and starts again when it is needed.
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { Params } from "../browser/pipe.ts";
import { type BrowserOptions, type BrowserProcess, startBrowser } from "../browser/process.ts";
import type { Folders } from "../host.ts";
import type { Partition, View } from "./contract.ts";
import { receiveDownloads } from "./downloads.ts";
import type { TargetSession } from "./target-session.ts";
import { Targets } from "./targets.ts";
import { BrowserView, type ViewServices } from "./view.ts";

/** How long the browser stays after its last tab was closed, since people often open another one right away. */
const IDLE_MS = 2000;

/**
 * How often to try: the browser of a killed core may still use the profile for a moment, and a second one then ends at
 * once.
 */
const START_ATTEMPTS = 8;
const RETRY_MS = 400;

interface Running {
  process: BrowserProcess;
  targets: Targets;
}

export class BrowserPartition implements Partition {
  readonly #browserOptions: () => Promise<BrowserOptions>;
  readonly #services: ViewServices & { folders: Folders };
  readonly #views = new Set<BrowserView>();
  #running: Promise<Running> | null = null;
  #ending: Promise<void> = Promise.resolve();
  #idle: NodeJS.Timeout | undefined;
  #users = 0;
  /** Cookies without an expiry date, which the browser deletes when it ends. Many logins only consist of these. */
  #sessionCookies: Params[] = [];

  constructor(browserOptions: () => Promise<BrowserOptions>, services: ViewServices & { folders: Folders }) {
    this.#browserOptions = browserOptions;
    this.#services = services;
  }

  createView(): View {
    this.#running ??= this.#start();
    return this.#addView(this.#running.then(({ targets }) => targets.create()));
  }

  /** Ends the browser in order, so that new cookies are saved. */
  end(): Promise<void> {
    const running = this.#running;
    this.#running = null;
    if (running) this.#ending = this.#stop(running);
    return this.#ending;
  }

  #addView(page: TargetSession | Promise<TargetSession>): BrowserView {
    const view = new BrowserView(page, this.#services);
    const release = this.#use();
    this.#views.add(view);
    view.on("gone", () => {
      this.#views.delete(view);
      release();
    });
    return view;
  }

  #use(): () => void {
    clearTimeout(this.#idle);
    this.#users++;
    return () => {
      if (--this.#users === 0) this.#idle = setTimeout(() => void this.end(), IDLE_MS).unref();
    };
  }

  #start(): Promise<Running> {
    const running = this.#ending.then(() => this.#launch());
    const forget = (): void => {
      if (this.#running === running) this.#running = null;
    };
    running.then(({ process }) => {
      process.client.onEnd(() => {
        if (this.#running === running) this.#ending = process.end();
        forget();
      });
    }, forget);
    return running;
  }

  async #launch(): Promise<Running> {
    const options = await this.#browserOptions();
    for (let attempt = 1; ; attempt++) {
      const process = startBrowser(options);
      try {
        return await this.#prepare(process, options.profileFolder);
      } catch (error) {
        await process.end();
        if (process.hasFailed() || attempt === START_ATTEMPTS) {
          throw new Error(`浏览器无法启动，原因见 ${options.logFile}`, { cause: error });
        }
        await pause(RETRY_MS);
      }
    }
  }

  async #prepare(process: BrowserProcess, profileFolder: string): Promise<Running> {
    const { client } = process;
    const { rules, folders } = this.#services;
    const targets = new Targets(client, {
      onWindow: (page, openerId) => this.#onWindow(page, openerId),
      onGone: (targetId) => this.#findView((view) => view.targetId === targetId)?.end(),
    });
    await Promise.all([
      targets.watch(),
      receiveDownloads(client, {
        folder: join(profileFolder, "Incoming"),
        folders,
        keepAlive: () => this.#use(),
        ask: (frameId, download) =>
          rules.onDownload(this.#findView((view) => view.hasFrame(frameId)) ?? null, download),
      }),
    ]);
    // The browser deletes cookies without an expiry date when its last window is closed. So this empty one stays open.
    (await targets.create()).tell("Runtime.runIfWaitingForDebugger");
    // Set one by one, so that a cookie that the browser refuses doesn't affect the others.
    await Promise.allSettled(
      this.#sessionCookies.splice(0).map((cookie) => client.send("Storage.setCookies", { cookies: [cookie] })),
    );
    return { process, targets };
  }

  async #stop(running: Promise<Running>): Promise<void> {
    // Errors are ignored here, since the caller of the view has got the reason.
    const process = (await running.catch(() => null))?.process;
    if (!process) return;
    const asked = process.client.send("Storage.getCookies").catch(() => null);
    const cookies = ((await Promise.race([asked, pause(IDLE_MS, null, { ref: false })]))?.cookies ?? []) as Params[];
    this.#sessionCookies = cookies.filter(({ session }) => session).map(({ expires: _, ...cookie }) => cookie);
    await process.end();
  }

  #onWindow(page: TargetSession, openerId: string | undefined): void {
    // If a link was opened with the middle button, its page isn't known.
    const opener = this.#findView((view) => (openerId ? view.targetId === openerId : view.wantsWindow));
    let accepted: View | undefined;
    opener?.offerWindow(() => {
      accepted ??= this.#addView(page);
      return accepted;
    });
    if (accepted) return;
    page.client.send("Target.closeTarget", { targetId: page.targetId }).catch(() => {});
    // The new window must go on at once, because its opener is blocked until then.
    page.tell("Runtime.runIfWaitingForDebugger");
  }

  #findView(isWanted: (view: BrowserView) => boolean): BrowserView | undefined {
    return [...this.#views].find(isWanted);
  }
}
