// Requests of the phone's pairing page. Its status holds the key to this computer, so only the main window may ask.
import type { RemoteControlRequests } from "@velmora/shared/channels/remote-control.ts";
import type { RemoteControlStatus } from "@velmora/shared/types/remote-control.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { Caller } from "../../host/host.ts";
import type { RemoteControl, RemoteOperation } from "../lib/remote/remote-control.ts";
import { type Handlers, type IpcContext, isFromMainWindow } from "./handlers.ts";

/** None of them rejects: a failure is a status too. */
export function remoteControlHandlers(
  remote: RemoteControl,
  getMainWindow: IpcContext["getMainWindow"],
): Handlers<keyof RemoteControlRequests> {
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
