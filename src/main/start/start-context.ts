// What each step of the start-up and of quitting gets.
import type { Host } from "../../host/host.ts";
import type { CoreServices, IpcContext } from "../ipc/handlers.ts";
import type { MainWindow } from "../lib/windows/main-window.ts";
import type { StartupWindow } from "../lib/windows/startup-window.ts";

export interface StartContext extends IpcContext {
  host: Host;
  /** The account's own folder lies below it. */
  dataRoot: string;
  startupWindow: StartupWindow;
  mainWindow: MainWindow;
  isQuitting(): boolean;
  /** From now on `services` has them. */
  provide(services: CoreServices): void;
}

export interface StartStep {
  name: string;
  /** A failure is logged, and the start goes on. Any other one ends it. */
  isolated?: boolean;
  /** Makes requests answerable: done also when the start has failed before. */
  channels?: boolean;
  /** The step is left out when this doesn't hold at its turn. */
  when?(context: StartContext): boolean;
  run(context: StartContext): unknown;
}

export interface QuitStep {
  name: string;
  run(context: StartContext): unknown;
}
