// Downloads of missing tools. Nothing answers these requests yet, so each one rejects.
import type { InstallerManifest, InstallerProgress, InstallerRef } from "../types/environment.ts";
import type { Nothing } from "./nothing.ts";

export const INSTALLER_IPC_CHANNELS = {
  MANIFEST: "installer:manifest",
  DOWNLOAD: "installer:download",
  CANCEL: "installer:cancel",
  LAUNCH: "installer:launch",
  PROGRESS: "installer:progress",
} as const;

export interface InstallerRequests {
  "installer:manifest": { args: []; reply: InstallerManifest | null };
  "installer:download": { args: [request: InstallerRef]; reply: { filePath: string } };
  /** The key names a download as its progress does. */
  "installer:cancel": { args: [key: string]; reply: Nothing };
  "installer:launch": { args: [filePath: string]; reply: Nothing };
}

export interface InstallerEvents {
  "installer:progress": [progress: InstallerProgress];
}
