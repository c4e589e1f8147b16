// The phone with which people can follow and control the agents' work. These requests are only answered if someone was
// signed in when the program started.
import type { RemoteControlStatus } from "../types/remote-control.ts";
import { type ByChannel, request } from "./request.ts";

export const REMOTE_CONTROL_REQUESTS = {
  /** Like the other requests here, it is rejected if nobody was signed in when the program started. */
  remoteControlGetStatus: request("remote-control:get-status").as<() => RemoteControlStatus>(0),
  remoteControlStart: request("remote-control:start").as<() => RemoteControlStatus>(0),
  remoteControlStop: request("remote-control:stop").as<() => RemoteControlStatus>(0),
  remoteControlResetPairing: request("remote-control:reset-pairing").as<() => RemoteControlStatus>(0),
};

export type RemoteControlRequests = ByChannel<typeof REMOTE_CONTROL_REQUESTS>;

export interface RemoteControlEvents {
  /** Sent to the main window. */
  "remote-control:status-changed": [status: RemoteControlStatus];
}
