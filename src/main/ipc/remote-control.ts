// Requests of the page for pairing a phone. Only the main window may send them, since the status contains the key to
// this computer.
import type { RemoteControlRequests } from "@velmora/shared/channels/remote-control.ts";
import type { RemoteControlStatus } from "@velmora/shared/types/remote-control.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { Caller } from "../../host/host.ts";
import type { RemoteOperation } from "../lib/remote/remote-control.ts";
import { type Handlers, type IpcContext, isFromMainWindow } from "./handlers.ts";

/** None of them fails. Errors are part of the status. */
export function remoteControlHandlers({
  getMainWindow,
  services: { remote },
}: IpcContext): Handlers<keyof RemoteControlRequests> {
  const serve =
    (operation: RemoteOperation) =>
    async (from: Caller): Promise<RemoteControlStatus> => {
      if (!isFromMainWindow(from, getMainWindow)) return { state: "error", error: "请求来源无效" };
      return remote.perform(operation).catch((error) => ({ state: "error", error: errorMessage(error, "操作失败") }));
    };
  return {
    "remote-control:get-status": serve("getStatus"),
    "remote-control:start": serve("start"),
    "remote-control:stop": serve("stop"),
    "remote-control:reset-pairing": serve("resetPairing"),
  };
}
