// What the steps of starting and quitting get.
import type { Host } from "../../host/host.ts";
import { DesktopAccount } from "../../personal/desktop-account.ts";
import type { CoreServices, IpcContext } from "../ipc/handlers.ts";
import { Updater } from "../lib/updater/auto-updater.ts";
import { type AppTray, createAppTray } from "../lib/windows/tray.ts";
import type { FirstWindow } from "./first-window.ts";
import { ServicesNotReadyError } from "./quit.ts";

export interface StartContext extends IpcContext, FirstWindow {
  host: Host;
  /** The account's own folder is inside it. */
  dataRoot: string;
  tray: AppTray;
  /** Sets `services`. */
  provide(services: CoreServices): void;
}

export interface StartStep {
  name: string;
  /** If the step fails, this is logged and the start goes on. Without this, a failure ends the start. */
  isolated?: boolean;
  /** Registers handlers of requests. Also run if the start has failed before. */
  channels?: boolean;
  /** The step is skipped if this returns false. */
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
