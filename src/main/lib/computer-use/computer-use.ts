// Gives runs, pages and the quit access to computer use. All the rest is loaded when it is first needed.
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

  /** Doesn't start the driver. */
  load(): Promise<Desktop> {
    this.#loading ??= import("./desktop.ts").then(({ createDesktop }) => {
      this.#desktop = createDesktop(this.#host, this.#findPlatform());
      return this.#desktop;
    });
    return this.#loading;
  }

  /** The driver also runs on Linux, so tests can pretend to be on one of the supported systems. */
  #findPlatform(): NodeJS.Platform {
    const { test, platform } = this.#host.app;
    return (test && (process.env.VELMORA_TEST_COMPUTER_PLATFORM as NodeJS.Platform | undefined)) || platform;
  }

  /** The result of the last check. */
  get cachedStatus(): ComputerUseStatus {
    return this.#desktop?.driver.cachedStatus ?? initialStatus(this.#findPlatform());
  }

  async getStatus(): Promise<ComputerUseStatus> {
    return (await this.load()).driver.getStatus();
  }

  async requestPermissions(): Promise<ComputerUseStatus> {
    return (await this.load()).driver.requestPermissions();
  }

  /** Hides it for all sessions if none is given. */
  hideOverlay(sessionId?: string): void {
    if (sessionId === undefined) this.#desktop?.overlay.clear();
    else this.#desktop?.overlay.hide(sessionId);
  }

  async shutdownDriver(): Promise<void> {
    this.hideOverlay();
    await this.#desktop?.driver.shutdown();
  }
}
