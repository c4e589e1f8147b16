// The files that a session's runs have changed, and what tells the views of files to load again.
import { atom } from "jotai";
import type { FileChange } from "../rules/file-changes.ts";
import { sessionMapAtom } from "./session-cells.ts";
import { currentAgentSessionIdAtom } from "./sessions.ts";

/** Changes by the agent's file tools. */
export const sessionFileChangesAtom = sessionMapAtom<FileChange[]>();
/** Changes that only a preview can show: outside git, or reported by the folder watcher while the session runs. */
export const sessionLiveFileChangesAtom = sessionMapAtom<FileChange[]>();
/** The current run's start time as text: marks file changes with their run. */
export const sessionCurrentRunIdAtom = sessionMapAtom<string>();
/** When the agent last began to write each file, by path. Entries are removed after a minute. */
export const recentlyChangedFilesAtom = sessionMapAtom<Map<string, number>>("session");

/** Previews of files and changes load again when their session's number changes. */
export const sessionPreviewVersionAtom = sessionMapAtom<number>();
export const capabilitiesVersionAtom = atom(0);
export const workspaceFilesVersionAtom = atom(0);

/** The file that a session's preview shows. */
export interface PreviewTarget {
  filePath: string;
  dirPath?: string;
  gitRoot?: string;
  basePaths?: string[];
  /** There are no changes to show, only the file itself. */
  previewOnly?: boolean;
  readOnly?: boolean;
  baseRef?: string;
}

export const previewTargetAtom = sessionMapAtom<PreviewTarget>();
export const previewPanelOpenAtom = sessionMapAtom<boolean>();
export const currentPreviewPanelOpenAtom = atom(
  (get) => get(previewPanelOpenAtom).get(get(currentAgentSessionIdAtom) ?? "") ?? false,
);

/** Asks every tree that holds the path to open the way to it. It is never taken back. */
export const fileRevealRequestAtom = atom<{ sessionId: string; path: string; ts: number; select: boolean } | null>(
  null,
);
