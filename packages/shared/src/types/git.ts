// What the core tells about the git state of a folder. File paths are relative to `gitRoot`, with "/" on every platform.

export interface GitRepoStatus {
  isRepo: boolean;
  branch: string | null;
  hasChanges: boolean;
  remoteUrl: string | null;
}

export interface GitChangedFile {
  filePath: string;
  /** "untracked" only when a worktree is compared with its base: a file that the branch added. */
  status: "modified" | "deleted" | "untracked";
  additions: number;
  deletions: number;
  /** Where the change belongs: the session's own folder, the workspace's files, both or neither. */
  source: "session" | "workspace" | "both" | "none";
  gitRoot: string;
}

export interface GitUntrackedFile {
  filePath: string;
  gitRoot: string;
}

/** The changes of every repository found. Without one, and for a refused folder, all lists are empty. */
export interface GitChangeSet {
  isGitRepo: boolean;
  files: GitChangedFile[];
  untrackedFiles: GitUntrackedFile[];
  gitRootNames: string[];
}

export interface GitFileInput {
  dirPath: string;
  filePath: string;
  gitRoot?: string;
  sessionId?: string;
}

export interface GitDiffContentsInput extends GitFileInput {
  /** What the old side is taken from; HEAD when absent. */
  baseRef?: string;
}

export interface GitDiffContents {
  oldContent: string;
  newContent: string;
  /** One of the versions is too large to be read. Both texts are empty then. */
  isTooLarge?: true;
  /** One of the versions is no text. Both are empty then. */
  isBinary?: true;
}

export interface GitWorktree {
  name: string;
  path: string;
  branch: string;
  /** The first seven characters of the commit's id. */
  head: string;
  isMain: boolean;
}
