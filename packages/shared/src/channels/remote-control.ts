// The phone that follows and steers the work. Answered only when someone was signed in as the program started.
import type { RemoteControlStatus } from "../types/remote-control.ts";

export const REMOTE_CONTROL_IPC_CHANNELS = {
  GET_STATUS: "remote-control:get-status",
  START: "remote-control:start",
  STOP: "remote-control:stop",
  RESET_PAIRING: "remote-control:reset-pairing",
  STATUS_CHANGED: "remote-control:status-changed",
} as const;

export interface RemoteControlRequests {
  "remote-control:get-status": { args: []; reply: RemoteControlStatus };
  "remote-control:start": { args: []; reply: RemoteControlStatus };
  "remote-control:stop": { args: []; reply: RemoteControlStatus };
  "remote-control:reset-pairing": { args: []; reply: RemoteControlStatus };
}

export interface RemoteControlEvents {
  /** To the main window. */
  "remote-control:status-changed": [status: RemoteControlStatus];
}
