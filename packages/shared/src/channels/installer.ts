// Downloads of missing tools. Nothing answers these requests yet, so each one rejects.
import type { InstallerManifest, InstallerProgress, InstallerRef } from "../types/environment.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const INSTALLER_REQUESTS = {
  /** Like the other requests here, it is always rejected, because nothing answers it in this edition. */
  fetchInstallerManifest: request("installer:manifest").as<() => InstallerManifest | null>(0),
  downloadInstaller: request("installer:download").as<(request: InstallerRef) => { filePath: string }>(1),
  /** The key is the one in the progress of the download. */
  cancelInstallerDownload: request("installer:cancel").as<(key: string) => Nothing>(1),
  launchInstaller: request("installer:launch").as<(filePath: string) => Nothing>(1),
};

export type InstallerRequests = ByChannel<typeof INSTALLER_REQUESTS>;

export interface InstallerEvents {
  "installer:progress": [progress: InstallerProgress];
}
