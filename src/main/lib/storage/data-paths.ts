// The folders that a process uses, computed from the data root.
import { mkdirSync } from "node:fs";
import { join } from "node:path";

/** Absolute paths. */
export interface VelmoraDataPaths {
  /** Contains all files of the data root. */
  root: string;
  /** The desktop host's and the browser's own data. */
  hostUserData: string;
  logs: string;
  backups: string;
  temp: string;
  /** A file, which isn't created here. */
  mvpCredentials: string;
}

export type VelmoraDataMode = "development" | "production";

const ROOT_NAMES: Record<VelmoraDataMode, string> = { development: ".velmora-dev", production: ".velmora" };

/** The folders below a data root or an account's folder. Callers may replace single ones. */
export function dataPathsBelow(root: string): VelmoraDataPaths {
  return {
    root,
    hostUserData: join(root, "host"),
    logs: join(root, "logs"),
    backups: join(root, "backups"),
    temp: join(root, "temp"),
    mvpCredentials: join(root, "unused-cloud-credentials.json"),
  };
}

export function resolveVelmoraDataMode(input: {
  isPackaged: boolean;
  velmoraDev: boolean;
  e2eDataMode?: string;
}): VelmoraDataMode {
  const { isPackaged, velmoraDev, e2eDataMode } = input;
  if (e2eDataMode !== undefined) {
    if (e2eDataMode === "development" || e2eDataMode === "production") return e2eDataMode;
    throw new Error("VELMORA_E2E_DATA_MODE 只允许 development 或 production");
  }
  return velmoraDev || !isPackaged ? "development" : "production";
}

/** The folders that are used if no others were set. */
export function resolveVelmoraDataPaths(homeDir: string, mode: VelmoraDataMode): VelmoraDataPaths {
  const root = join(homeDir, ROOT_NAMES[mode]);
  return { ...dataPathsBelow(root), mvpCredentials: join(root, "cloud-mvp-credentials.json") };
}

export function initializeVelmoraDataPaths(paths: VelmoraDataPaths): void {
  for (const folder of [paths.root, paths.hostUserData, paths.logs, paths.backups, paths.temp]) {
    mkdirSync(folder, { recursive: true });
  }
}
