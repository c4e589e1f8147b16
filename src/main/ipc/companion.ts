// Requests of the guide. Only the main window's page may send them.
import type { CompanionRequests } from "@velmora/shared/channels/companion.ts";
import type { Caller } from "../../host/host.ts";
import { type Handlers, type IpcContext, isFromMainWindow } from "./handlers.ts";

export function companionHandlers({ getMainWindow, account }: IpcContext): Handlers<keyof CompanionRequests> {
  const serviceFor = (from: Caller) => {
    if (!isFromMainWindow(from, getMainWindow)) throw new Error("不受信任的页面");
    return import("../lib/support/companion-service.ts");
  };
  return {
    "companion:catalog": async (from) => (await serviceFor(from)).loadCompanionCatalog(account, "personal"),
    "companion:agent-turn": async (from, input) =>
      (await serviceFor(from)).runCompanionAgentTurn(account, "personal", input),
  };
}
