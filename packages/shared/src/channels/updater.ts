// New versions of the program.
import type { UpdateStatus } from "../types/updater.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const UPDATER_REQUESTS = {
  checkForUpdates: request("updater:check").as<() => Nothing>(0),
  getStatus: request("updater:get-status").as<() => UpdateStatus>(0),
  /** Refused while an agent is working. */
  quitAndInstall: request("updater:quit-and-install").as<() => Nothing>(0),
};

export type UpdaterRequests = ByChannel<typeof UPDATER_REQUESTS>;

export interface UpdaterEvents {
  /** Sent to the main window. */
  "updater:status-changed": [status: UpdateStatus];
}
