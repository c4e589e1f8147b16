// Connects the phone's remote control with the account and the agents.
import { recordPersonalUsage } from "../../personal/store.ts";
import type { CoreServices } from "../ipc/handlers.ts";
import { RemoteControl } from "../lib/remote/remote-control.ts";
import type { StartContext } from "./start-context.ts";

export function createRemoteControl(
  { account, host, getMainWindow }: Pick<StartContext, "account" | "host" | "getMainWindow">,
  services: Pick<CoreServices, "agents" | "hooks">,
): RemoteControl {
  return new RemoteControl({
    ...services,
    getMainPage() {
      const page = getMainWindow()?.page;
      return page?.alive() ? page : undefined;
    },
    recordUsage: recordPersonalUsage,
    remoteOrigin: account.remoteOrigin,
    appVersion: host.app.version,
    getFreshToken: () => account.getFreshToken(),
  });
}
