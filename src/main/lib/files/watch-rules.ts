// Decides which changes below a watched folder are reported. Names are relative to that folder, with "/".
import { isLockFile } from "./lock-files.ts";

/** Folders that are filled by programs, wherever they are. */
const NOISE: ReadonlySet<string> = new Set([
  "node_modules",
  ".next",
  ".nuxt",
  ".git",
  "dist",
  "build",
  ".cache",
  "__pycache__",
  ".turbo",
  ".parcel-cache",
  ".svelte-kit",
  ".venv",
  "venv",
  ".tox",
  ".nox",
  "__pypackages__",
  ".pytest_cache",
  ".mypy_cache",
  ".ruff_cache",
  ".hypothesis",
  ".gradle",
]);

/** These files change with each commit, and when a branch is switched or a file is staged. */
const GIT_STATE = /(?:^|\/)\.git\/(?:HEAD|ORIG_HEAD|MERGE_HEAD|CHERRY_PICK_HEAD|REVERT_HEAD|index)$/;

export interface WatchRule {
  /** Whether any changes inside this folder may be reported. */
  entersFolder(name: string): boolean;
  isNews(name: string): boolean;
}

/** For a workspace's folder and for attached ones. */
export const folderRule: WatchRule = {
  entersFolder: (name) => !isNoise(name) || isGitFolder(name),
  isNews: (name) => !isNoise(name) || GIT_STATE.test(name),
};

/** For the folder of all workspaces. Their "config.json" is left out, since the program writes it itself. */
export const workspacesRule: WatchRule = {
  entersFolder: (name) => !isNoise(name),
  isNews: (name) => !isNoise(name) && !/^[^/]+\/config\.json$/.test(name),
};

/**
 * Whether MCP servers or skills of a workspace have changed, including those that are switched off. A folder "skills"
 * among a person's own files is none of them.
 */
export function changesCapabilities(name: string): boolean {
  return /^[^/]+\/(?:mcp\.json$|skills\/|skills-inactive\/)/.test(name);
}

function isNoise(name: string): boolean {
  return name.split("/").some((segment) => NOISE.has(segment) || isLockFile(segment));
}

function isGitFolder(name: string): boolean {
  const segments = name.split("/");
  return segments.pop() === ".git" && !segments.some((segment) => NOISE.has(segment));
}
