// What each step of the start-up and of quitting gets.
import type { Host } from "../../host/host.ts";
import { DesktopAccount } from "../../personal/desktop-account.ts";
import type { CoreServices, IpcContext } from "../ipc/handlers.ts";
import { Updater } from "../lib/updater/auto-updater.ts";
import { type AppTray, createAppTray } from "../lib/windows/tray.ts";
import type { FirstWindow } from "./first-window.ts";
import { ServicesNotReadyError } from "./quit.ts";

export interface StartContext extends IpcContext, FirstWindow {
  host: Host;
  /** The account's own folder lies below it. */
  dataRoot: string;
  tray: AppTray;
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

export function createStartContext(host: Host, dataRoot: string, first: FirstWindow): StartContext {
  first.tray = createAppTray(host);
  let services: CoreServices | undefined;
  return {
    ...first,
    tray: first.tray,
    host,
    dataRoot,
    getMainWindow: first.mainWindow.get,
    account: new DesktopAccount(),
    updater: new Updater(),
    provide(made) {
      services = made;
    },
    get services() {
      if (!services) throw new ServicesNotReadyError("核心服务尚未就绪");
      return services;
    },
  };
}
