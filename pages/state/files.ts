// The files that were changed by a session's runs, and the numbers that make previews load again.
import { atom } from "jotai";
import type { FileChange } from "../rules/file-changes.ts";
import { sessionMapAtom } from "./session-cells.ts";
import { currentAgentSessionIdAtom } from "./sessions.ts";

/** Changes made by the agent's file tools. */
export const sessionFileChangesAtom = sessionMapAtom<FileChange[]>();
/**
 * Changes that can only be shown as previews, because the file isn't in a git repository or the change was reported by
 * the folder watcher.
 */
export const sessionLiveFileChangesAtom = sessionMapAtom<FileChange[]>();
/** The start time of the current run as text. It identifies the run in file changes. */
export const sessionCurrentRunIdAtom = sessionMapAtom<string>();
/** The time at which the agent last wrote each file, by path. Entries are removed after a minute. */
export const recentlyChangedFilesAtom = sessionMapAtom<Map<string, number>>("session");

/** The previews of a session are loaded again when its number changes. */
export const sessionPreviewVersionAtom = sessionMapAtom<number>();
export const capabilitiesVersionAtom = atom(0);
export const workspaceFilesVersionAtom = atom(0);

/** The file in a session's preview. */
export interface PreviewTarget {
  filePath: string;
  dirPath?: string;
  gitRoot?: string;
  basePaths?: string[];
  /** Whether only the file itself can be shown, and no changes. */
  previewOnly?: boolean;
  readOnly?: boolean;
  baseRef?: string;
}

export const previewTargetAtom = sessionMapAtom<PreviewTarget>();
export const previewPanelOpenAtom = sessionMapAtom<boolean>();
export const currentPreviewPanelOpenAtom = atom(
  (get) => get(previewPanelOpenAtom).get(get(currentAgentSessionIdAtom) ?? "") ?? false,
);

/** Asks all trees that contain the path to show it. The value is never reset. */
export const fileRevealRequestAtom = atom<{ sessionId: string; path: string; ts: number; select: boolean } | null>(
  null,
);
