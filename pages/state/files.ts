// The files that were just written, the open preview, and the numbers that make previews and lists load again.
import { atom } from "jotai";
import { tellsOfFiles } from "../rules/artifacts.ts";
import { steadyAtom } from "./cells.ts";
import { sameList } from "./collections.ts";
import { sessionAgentMessagesAtomFamily } from "./messages.ts";
import { sessionFamily, sessionMapAtom } from "./session-cells.ts";
import { currentAgentSessionIdAtom } from "./sessions.ts";

/** What has been told so far of the files that the current run changes. */
export const liveFileNewsAtomFamily = sessionFamily((sessionId) =>
  steadyAtom((get) => get(sessionAgentMessagesAtomFamily(sessionId)).filter(tellsOfFiles), sameList),
);
/** The start time of the current run as text. It identifies the run in the marks of the file tree. */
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
