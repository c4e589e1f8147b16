// The door to computer use. Runs, pages and the quit pass here; all else loads when somebody first needs it.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import type { Host } from "../../../host/host.ts";
import type { Desktop } from "./desktop.ts";
import { initialStatus } from "./status.ts";

export type ComputerUseHost = Pick<Host, "app" | "utility" | "panels" | "displays" | "folders">;

export class ComputerUse {
  readonly #host: ComputerUseHost;
  #loading: Promise<Desktop> | undefined;
  #desktop: Desktop | undefined;

  constructor(host: ComputerUseHost) {
    this.#host = host;
  }

  /** Starts no driver. */
  load(): Promise<Desktop> {
    this.#loading ??= import("./desktop.ts").then(({ createDesktop }) => {
      this.#desktop = createDesktop(this.#host, this.#findPlatform());
      return this.#desktop;
    });
    return this.#loading;
  }

  /** The driver also runs on Linux, where a test start may thus play one of the supported systems. */
  #findPlatform(): NodeJS.Platform {
    const { test, platform } = this.#host.app;
    return (test && (process.env.VELMORA_TEST_COMPUTER_PLATFORM as NodeJS.Platform | undefined)) || platform;
  }

  /** As last asked for. */
  get cachedStatus(): ComputerUseStatus {
    return this.#desktop?.driver.cachedStatus ?? initialStatus(this.#findPlatform());
  }

  async getStatus(): Promise<ComputerUseStatus> {
    return (await this.load()).driver.getStatus();
  }

  async requestPermissions(): Promise<ComputerUseStatus> {
    return (await this.load()).driver.requestPermissions();
  }

  /** Without a session: of all. */
  hideOverlay(sessionId?: string): void {
    if (sessionId === undefined) this.#desktop?.overlay.clear();
    else this.#desktop?.overlay.hide(sessionId);
  }

  async shutdownDriver(): Promise<void> {
    this.hideOverlay();
    await this.#desktop?.driver.shutdown();
  }
}
