// Connects the phone's remote control at start, and ends it when the person signs out or quits.
import { recordPersonalUsage } from "../../personal/store.ts";
import { registerHandlers } from "../ipc/handlers.ts";
import { remoteControlHandlers } from "../ipc/remote-control.ts";
import { RemoteControl } from "../lib/remote/remote-control.ts";
import type { StartContext } from "./start-context.ts";

let remote: RemoteControl | undefined;

export function setupRemoteControl({ account, host, getMainWindow, services: { agents, hooks } }: StartContext): void {
  remote = new RemoteControl({
    agents,
    hooks,
    getMainPage() {
      const page = getMainWindow()?.page;
      return page?.alive() ? page : undefined;
    },
    recordUsage: recordPersonalUsage,
    remoteOrigin: account.remoteOrigin,
    appVersion: host.app.version,
    getFreshToken: () => account.getFreshToken(),
  });
  registerHandlers(host.channel, remoteControlHandlers(remote, getMainWindow));
  remote.restore().catch((error) => console.error("[手机直连] 恢复配对失败:", error));
}

export const revokeRemoteControl = () => remote?.revoke();
export const disposeRemoteControl = () => remote?.dispose();
