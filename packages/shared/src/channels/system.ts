// What the operating system and local tools know and do: detected tools, git, opening files and addresses, the
// clipboard, the calling page's own window, preview windows and screenshots. If a path is refused, the answer is empty.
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
import { type ByChannel, request } from "./request.ts";

export const SYSTEM_REQUESTS = {
  /** Returns the tools that were found at the start of the program, or null before that. */
  getRuntimeStatus: request("runtime:get-status").as<() => RuntimeStatus | null>(0),
  /** Looks for the tools again. */
  reinitRuntime: request("runtime:reinit").as<() => RuntimeStatus>(0),
  getGitRepoStatus: request("git:get-repo-status").as<(dirPath: string) => GitRepoStatus | null>(1),
  getUnstagedChanges:
    request("git:get-unstaged-changes").as<
      (
        dirPath: string,
        sessionPath?: string,
        workspaceFilesPath?: string,
        extraPaths?: string[],
        sessionId?: string,
      ) => GitChangeSet
    >(5),
  /** Returns the file's changes as a unified diff, which is empty if there are none. */
  getFileDiff: request("git:get-file-diff").as<(input: GitFileInput) => string>(1),
  /** Returns the text of a new file. */
  getUntrackedContent: request("git:get-untracked-content").as<(input: GitFileInput) => string>(1),
  /** Throws the file's changes away. */
  revertFile: request("git:revert-file").as<(input: GitFileInput) => Nothing>(1),
  /** Returns the whole file before and after the changes. */
  getDiffContents: request("git:get-diff-contents").as<(input: GitDiffContentsInput) => GitDiffContents | null>(1),
  listWorktrees: request("git:list-worktrees").as<(repoPath: string, sessionId?: string) => GitWorktree[]>(2),
  /** Compares the worktree with "origin/main", unless another base is given. */
  getWorktreeChanges:
    request("git:get-worktree-changes").as<
      (worktreePath: string, baseBranch?: string, sessionId?: string) => GitChangeSet
    >(3),
  /** Opens an address in the system's browser. Only http and https are allowed. */
  openExternal: request("shell:open-external").as<(url: string) => Nothing>(1),
  writeClipboardText: request("clipboard:write-text").as<(text: string) => Nothing>(1),
  /** Opens a file in the default application or, on macOS, in the given editor. */
  systemOpenFile:
    request("shell:system-open-file").as<(filePath: string, appName?: string, access?: FileAccess) => Nothing>(3),
  /** Returns false if the path doesn't exist. */
  showItemInFolder:
    request("shell:show-item-in-folder").as<(filePath: string, candidateBasePaths?: string[]) => boolean>(2),
  /** Returns the known editors that are installed. Only works on macOS. */
  scanEditors: request("shell:scan-editors").as<() => InstalledEditor[]>(0),
  getDefaultAppForFile: request("shell:get-default-app-for-file").as<
    (filePath: string, access?: FileAccess) => DefaultAppInfo | null
  >(2),
  /** Returns the preview's id. If a window already shows the same, it comes to the front. */
  openDetachedPreview: request("preview:open-detached").as<(input: DetachedPreviewInput) => string | null>(1),
  getDetachedPreviewData: request("preview:get-detached-data").as<(previewId: string) => DetachedPreviewData | null>(1),
  windowMinimize: request("window:minimize").as<() => Nothing>(0),
  /** Maximises the window, or restores its size if it is maximised already. */
  windowMaximize: request("window:maximize").as<() => Nothing>(0),
  windowClose: request("window:close").as<() => Nothing>(0),
  windowIsMaximized: request("window:is-maximized").as<() => boolean>(0),
  /** Brings the window to the front, even if it was hidden or minimised, and shows this session. */
  windowOpenWork: request("window:open-work").as<(work: { sessionId: string; title: string }) => Nothing>(1),
  screenshotCapture: request("screenshot:capture").as<(input: ScreenshotInput) => ScreenshotResult>(1),
};

export type SystemRequests = ByChannel<typeof SYSTEM_REQUESTS>;

export interface SystemEvents {
  /** Asks a preview window to save what was typed, and to close. */
  "preview:leave": [];
}
