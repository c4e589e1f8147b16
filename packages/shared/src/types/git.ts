// What the core reports about git in a folder. File paths are relative to `gitRoot`, with "/" on all systems.

export interface GitRepoStatus {
  isRepo: boolean;
  branch: string | null;
  hasChanges: boolean;
  remoteUrl: string | null;
}

export interface GitChangedFile {
  filePath: string;
  /** "untracked" is only used if a worktree is compared with its base, for files that the branch has added. */
  status: "modified" | "deleted" | "untracked";
  additions: number;
  deletions: number;
  /** Where the changed file is: in the session's own folder, in the workspace's files, in both or in neither. */
  source: "session" | "workspace" | "both" | "none";
  gitRoot: string;
}

export interface GitUntrackedFile {
  filePath: string;
  gitRoot: string;
}

/**
 * The changes in all repositories that were found. If there are none, or if the folder is refused, all lists are empty.
 */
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
  /** The version with which the file is compared. If absent, this is HEAD. */
  baseRef?: string;
}

export interface GitDiffContents {
  oldContent: string;
  newContent: string;
  /** True if one of the versions is too large to be read. Both texts are then empty. */
  isTooLarge?: true;
  /** True if one of the versions isn't text. Both are then empty. */
  isBinary?: true;
  /** True if the file was also changed in a way that can't be undone, for example by a command. */
  hasUnknownChanges?: true;
}

export interface GitWorktree {
  name: string;
  path: string;
  branch: string;
  /** The first seven characters of the commit's id. */
  head: string;
  isMain: boolean;
}
