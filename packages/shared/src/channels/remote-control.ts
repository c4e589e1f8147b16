// The phone that follows and steers the work. Answered only when someone was signed in as the program started.
import type { RemoteControlStatus } from "../types/remote-control.ts";
import { type ByChannel, request } from "./request.ts";

export const REMOTE_CONTROL_REQUESTS = {
  /** Like its sisters, rejects when nobody was signed in as the program started. */
  remoteControlGetStatus: request("remote-control:get-status").as<() => RemoteControlStatus>(0),
  remoteControlStart: request("remote-control:start").as<() => RemoteControlStatus>(0),
  remoteControlStop: request("remote-control:stop").as<() => RemoteControlStatus>(0),
  remoteControlResetPairing: request("remote-control:reset-pairing").as<() => RemoteControlStatus>(0),
};

export type RemoteControlRequests = ByChannel<typeof REMOTE_CONTROL_REQUESTS>;

export interface RemoteControlEvents {
  /** To the main window. */
  "remote-control:status-changed": [status: RemoteControlStatus];
}
