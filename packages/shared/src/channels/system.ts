// What the operating system and the local tools know and do: detected tools, git, opening files and addresses, the
// clipboard, the calling page's own window, preview windows and screenshots. A refused path gives an empty answer.
import type { RuntimeStatus } from "../types/environment.ts";
import type {
  DefaultAppInfo,
  DetachedPreviewData,
  DetachedPreviewInput,
  FileAccess,
  InstalledEditor,
  ScreenshotInput,
  ScreenshotResult,
} from "../types/files.ts";
import type {
  GitChangeSet,
  GitDiffContents,
  GitDiffContentsInput,
  GitFileInput,
  GitRepoStatus,
  GitWorktree,
} from "../types/git.ts";
import type { Nothing } from "./nothing.ts";

export const IPC_CHANNELS = {
  GET_RUNTIME_STATUS: "runtime:get-status",
  REINIT_RUNTIME: "runtime:reinit",
  GET_GIT_REPO_STATUS: "git:get-repo-status",
  GET_UNSTAGED_CHANGES: "git:get-unstaged-changes",
  GET_FILE_DIFF: "git:get-file-diff",
  GET_UNTRACKED_CONTENT: "git:get-untracked-content",
  REVERT_FILE: "git:revert-file",
  GET_DIFF_CONTENTS: "git:get-diff-contents",
  LIST_WORKTREES: "git:list-worktrees",
  GET_WORKTREE_CHANGES: "git:get-worktree-changes",
  OPEN_EXTERNAL: "shell:open-external",
  WRITE_CLIPBOARD_TEXT: "clipboard:write-text",
  SYSTEM_OPEN_FILE: "shell:system-open-file",
  SHOW_ITEM_IN_FOLDER: "shell:show-item-in-folder",
  SCAN_EDITORS: "shell:scan-editors",
  GET_DEFAULT_APP_FOR_FILE: "shell:get-default-app-for-file",
  OPEN_DETACHED_PREVIEW: "preview:open-detached",
  GET_DETACHED_PREVIEW_DATA: "preview:get-detached-data",
  WINDOW_MINIMIZE: "window:minimize",
  WINDOW_MAXIMIZE: "window:maximize",
  WINDOW_CLOSE: "window:close",
  WINDOW_IS_MAXIMIZED: "window:is-maximized",
  WINDOW_OPEN_WORK: "window:open-work",
  SCREENSHOT_CAPTURE: "screenshot:capture",
} as const;

export interface SystemRequests {
  "runtime:get-status": { args: []; reply: RuntimeStatus | null };
  "runtime:reinit": { args: []; reply: RuntimeStatus };
  "git:get-repo-status": { args: [dirPath: string]; reply: GitRepoStatus | null };
  "git:get-unstaged-changes": {
    args: [
      dirPath: string,
      sessionPath?: string,
      workspaceFilesPath?: string,
      extraPaths?: string[],
      sessionId?: string,
    ];
    reply: GitChangeSet;
  };
  "git:get-file-diff": { args: [input: GitFileInput]; reply: string };
  "git:get-untracked-content": { args: [input: GitFileInput]; reply: string };
  "git:revert-file": { args: [input: GitFileInput]; reply: Nothing };
  "git:get-diff-contents": { args: [input: GitDiffContentsInput]; reply: GitDiffContents | null };
  "git:list-worktrees": { args: [repoPath: string, sessionId?: string]; reply: GitWorktree[] };
  "git:get-worktree-changes": {
    args: [worktreePath: string, baseBranch?: string, sessionId?: string];
    reply: GitChangeSet;
  };
  "shell:open-external": { args: [url: string]; reply: Nothing };
  "clipboard:write-text": { args: [text: string]; reply: Nothing };
  "shell:system-open-file": { args: [filePath: string, appName?: string, access?: FileAccess]; reply: Nothing };
  "shell:show-item-in-folder": { args: [filePath: string, candidateBasePaths?: string[]]; reply: boolean };
  "shell:scan-editors": { args: []; reply: InstalledEditor[] };
  "shell:get-default-app-for-file": { args: [filePath: string, access?: FileAccess]; reply: DefaultAppInfo | null };
  "preview:open-detached": { args: [input: DetachedPreviewInput]; reply: string | null };
  "preview:get-detached-data": { args: [previewId: string]; reply: DetachedPreviewData | null };
  "window:minimize": { args: []; reply: Nothing };
  "window:maximize": { args: []; reply: Nothing };
  "window:close": { args: []; reply: Nothing };
  "window:is-maximized": { args: []; reply: boolean };
  "window:open-work": { args: [work: { sessionId: string; title: string }]; reply: Nothing };
  "screenshot:capture": { args: [input: ScreenshotInput]; reply: ScreenshotResult };
}
