// Which changes below a watched folder are worth telling. Names are relative to that folder, with forward slashes.

/** Folders that programs fill by themselves, at any depth. */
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

/** They change when a commit is made, a branch is switched or a file is staged. */
const GIT_STATE = /(?:^|\/)\.git\/(?:HEAD|ORIG_HEAD|MERGE_HEAD|CHERRY_PICK_HEAD|REVERT_HEAD|index)$/;

export interface WatchRule {
  /** Whether changes inside this folder can be worth telling. */
  entersFolder(name: string): boolean;
  isNews(name: string): boolean;
}

/** For a project's folder and for attached ones. */
export const projectRule: WatchRule = {
  entersFolder: (name) => !isNoise(name) || isGitFolder(name),
  isNews: (name) => !isNoise(name) || GIT_STATE.test(name),
};

/** For the folder of all workspaces. The program writes their "config.json" itself. */
export const workspacesRule: WatchRule = {
  entersFolder: (name) => !isNoise(name),
  isNews: (name) => !isNoise(name) && !/^[^/]+\/config\.json$/.test(name),
};

/** Below the folder of all workspaces: a change of MCP servers or skills, switched-off ones included. */
export function changesCapabilities(name: string): boolean {
  return name.endsWith("/mcp.json") || name.includes("/skills/") || name.includes("/skills-inactive/");
}

function isNoise(name: string): boolean {
  return name.split("/").some((segment) => NOISE.has(segment));
}

function isGitFolder(name: string): boolean {
  const segments = name.split("/");
  return segments.pop() === ".git" && !segments.some((segment) => NOISE.has(segment));
}
