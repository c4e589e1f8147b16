// What is known about the tools on this computer that agents need.
import type { InstallerManifest, RuntimeStatus } from "@velmora/shared/types/environment.ts";
import { atom } from "jotai";
import { settingsAtom } from "./settings.ts";

export const environmentDialogOpenAtom = atom(false);
export const runtimeStatusAtom = atom<RuntimeStatus | null>(null);

/** Unknown counts as available: nobody is warned before the check has answered. */
export const shellAvailableAtom = atom((get) => {
  const shell = get(runtimeStatusAtom)?.shell;
  return !shell || shell.gitBash.available || shell.wsl.available;
});
export const nodeAvailableAtom = atom((get) => get(runtimeStatusAtom)?.node.available ?? true);

/** The last check of Node.js and Git. */
export const environmentCheckAtom = atom((get) => get(settingsAtom).lastEnvironmentCheck ?? null);
export const environmentHasIssuesAtom = atom((get) => get(environmentCheckAtom)?.hasIssues ?? false);

export type InstallerDownload =
  | { status: "downloading"; downloaded: number; total: number; speed: number }
  | { status: "done"; filePath: string }
  | { status: "failed" | "cancelled"; error: string };

export const installerManifestAtom = atom<InstallerManifest | null>(null);
/** By the installer's id, ":" and the architecture. One that was never started has no entry. */
export const installerDownloadsAtom = atom<Record<string, InstallerDownload>>({});
