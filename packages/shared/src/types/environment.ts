// The tools found on the user's machine.

export interface ToolStatus {
  available: boolean;
  version: string | null;
  path: string | null;
  /** Why the tool isn't available, for the user. */
  error: string | null;
}

export interface BunStatus extends ToolStatus {
  source: "bundled" | "system" | "vendor" | null;
}

export interface WslStatus {
  available: boolean;
  version: 1 | 2 | null;
  defaultDistro: string | null;
  distros: string[];
  error: string | null;
}

export interface ShellEnvironmentStatus {
  gitBash: ToolStatus;
  wsl: WslStatus;
  recommended: "git-bash" | "wsl" | null;
}

export interface RuntimeStatus {
  node: ToolStatus;
  bun: BunStatus;
  git: ToolStatus;
  /** Only present on Windows. */
  shell?: ShellEnvironmentStatus;
  /** True if the program uses the environment variables of the user's login shell. */
  envLoaded: boolean;
  initializedAt: number;
}

export interface EnvironmentCheckResult {
  nodejs: {
    installed: boolean;
    version?: string;
    meetsMinimum: boolean;
    meetsRecommended: boolean;
    downloadUrl: string;
  };
  git: { installed: boolean; version?: string; meetsRequirement: boolean; downloadUrl: string };
  platform: string;
  hasIssues: boolean;
  checkedAt: number;
}

export interface InstallerRef {
  /** A name such as "git-for-windows". */
  id: string;
  arch: "x64" | "arm64";
}

export interface InstallerManifest {
  installers: InstallerRef[];
}

export interface InstallerProgress {
  /** The installer's id, ":" and its architecture. */
  key: string;
  /** In bytes. */
  downloaded: number;
  total: number;
  /** Bytes per second. */
  speed: number;
}
