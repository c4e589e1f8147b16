// The state of the tools that agents need on this computer.
import type { InstallerManifest, RuntimeStatus } from "@velmora/shared/types/environment.ts";
import { atom } from "jotai";
import { settingsAtom } from "./settings.ts";

export const environmentDialogOpenAtom = atom(false);
export const runtimeStatusAtom = atom<RuntimeStatus | null>(null);

/** True until the result is known, so that there is no warning before the check has finished. */
export const shellAvailableAtom = atom((get) => {
  const shell = get(runtimeStatusAtom)?.shell;
  return !shell || shell.gitBash.available || shell.wsl.available;
});
export const nodeAvailableAtom = atom((get) => get(runtimeStatusAtom)?.node.available ?? true);

/** The result of the last check of Node.js and Git. */
export const environmentCheckAtom = atom((get) => get(settingsAtom).lastEnvironmentCheck ?? null);

export type InstallerDownload =
  | { status: "downloading"; downloaded: number; total: number; speed: number }
  | { status: "done"; filePath: string }
  | { status: "failed" | "cancelled"; error: string };

export const installerManifestAtom = atom<InstallerManifest | null>(null);
/** The keys consist of the installer's id, ":" and the architecture. A download that was never started has no entry. */
export const installerDownloadsAtom = atom<Record<string, InstallerDownload>>({});
