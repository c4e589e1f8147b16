// New versions of the program.
import type { UpdateStatus } from "../types/updater.ts";
import type { Nothing } from "./nothing.ts";

export const UPDATER_IPC_CHANNELS = {
  CHECK_FOR_UPDATES: "updater:check",
  GET_STATUS: "updater:get-status",
  QUIT_AND_INSTALL: "updater:quit-and-install",
  ON_STATUS_CHANGED: "updater:status-changed",
} as const;

export interface UpdaterRequests {
  "updater:check": { args: []; reply: Nothing };
  "updater:get-status": { args: []; reply: UpdateStatus };
  "updater:quit-and-install": { args: []; reply: Nothing };
}

export interface UpdaterEvents {
  /** To the main window. */
  "updater:status-changed": [status: UpdateStatus];
}
