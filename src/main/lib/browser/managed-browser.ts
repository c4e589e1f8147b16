// The door to the managed browser. Every run and every page request passes here, so it holds only how each session is
// configured; the controller loads when somebody first needs a browser.
import type { Host, HostWindow } from "../../../host/host.ts";
import type { BrowserController } from "./controller.ts";
import { BrowserSessionConfigs } from "./session-configs.ts";

export interface BrowserNeeds {
  host: Pick<Host, "partitions" | "app">;
  getMainWindow(): HostWindow | null;
}

/** The person has not taken note of the risks yet. */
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

  /** Absent while no session has ever had a browser. */
  get loaded(): BrowserController | undefined {
    return this.#controller;
  }

  /** Ends what the session's agent does in the browser. */
  cancelSession(sessionId: string): void {
    this.#controller?.cancelSession(sessionId);
  }

  /** For a session that is being deleted. Its profile stays on the disk. */
  forgetSession(sessionId: string): void {
    this.#controller?.close(sessionId);
    this.configs.forget(sessionId);
  }

  dispose(): void {
    this.#controller?.dispose();
  }
}
