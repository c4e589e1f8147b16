// Gives all runs and pages access to the managed browser. It only holds the configuration of each session. The
// controller is loaded when a browser is first needed.
import type { Host, HostWindow } from "../../../host/host.ts";
import type { BrowserController } from "./controller.ts";
import { BrowserSessionConfigs } from "./session-configs.ts";

export interface BrowserNeeds {
  host: Pick<Host, "partitions" | "app">;
  getMainWindow(): HostWindow | null;
}

/** The person hasn't confirmed the notice about risks yet. */
export class BrowserNotAcceptedError extends Error {}

export class ManagedBrowser {
  readonly configs = new BrowserSessionConfigs();
  readonly #needs: BrowserNeeds;
  #loading: Promise<BrowserController> | undefined;
  #controller: BrowserController | undefined;

  constructor(needs: BrowserNeeds) {
    this.#needs = needs;
  }

  load(): Promise<BrowserController> {
    this.#loading ??= (async () => {
      const { createBrowserController } = await import("./controller.ts");
      this.#controller = await createBrowserController(this.#needs, this.configs);
      return this.#controller;
    })();
    return this.#loading;
  }

  /** Undefined if no session has had a browser yet. */
  get loaded(): BrowserController | undefined {
    return this.#controller;
  }

  /** Stops what the session's agent is doing in the browser. */
  cancelSession(sessionId: string): void {
    this.#controller?.cancelSession(sessionId);
  }

  /** Called when a session is deleted. Its profile stays on the disk. */
  forgetSession(sessionId: string): void {
    this.#controller?.close(sessionId);
    this.configs.forget(sessionId);
  }

  dispose(): void {
    this.#controller?.dispose();
  }
}
