// The files that were created or changed in a turn, for the list below it.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { type Atom, atom, useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import {
  buildFileActivity,
  classifyFileKind,
  collectRunArtifacts,
  type FileActivity,
  type FileKind,
  findNamedFiles,
  isProcessArtifact,
  isProgramming,
  isSourceFile,
  listRecordedFiles,
} from "../../rules/artifacts.ts";
import { baseName, isRootedPath, isSameOrInside, resolveAgainstBasePath, shownFolder } from "../../rules/paths.ts";
import { steadyAtom } from "../../state/cells.ts";
import { sameSet, setMapKey } from "../../state/collections.ts";
import { sessionFileChangesAtom, sessionLiveFileChangesAtom, workspaceFilesVersionAtom } from "../../state/files.ts";
import { sessionFamily, sessionMapAtom } from "../../state/session-cells.ts";
import { sessionPathAtom } from "../../state/sessions.ts";
import { sessionFoldersAtomFamily } from "../folders.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { getMessageText } from "../turns/messages/message-text.ts";
import { collectToolReports } from "../turns/messages/tool-results.ts";

export interface Artifact extends FileActivity {
  path: string;
  name: string;
  /** The folder that is shown before the name. */
  folder: string;
  kind: FileKind;
  /** Whether the file is a result for the person, not an intermediate file. */
  isResult: boolean;
}

type Named = Pick<Artifact, "folder" | "name">;

/** Joins the names of files. If several shown files have the same name, its folder is added. */
export function joinNames(files: Named[], shown = files): string {
  const counts = Map.groupBy(shown, ({ name }) => name);
  return files.map(({ folder, name }) => (counts.get(name)!.length > 1 ? folder + name : name)).join(" · ");
}

const NO_ARTIFACTS: Artifact[] = [];

/**
 * Returns the files of one turn. Each turn has its own cell, so that finished turns aren't rendered again when the
 * current run writes a file. Pictures that are already shown in the turn are left out.
 */
export function createTurnArtifactsAtom(sessionId: string, turnMessages: SDKMessage[]): Atom<Artifact[]> {
  const reports = [...collectToolReports(turnMessages).results.values()];
  const pictures = new Set(reports.flatMap(({ images = [] }) => images.map(({ filename }) => filename)));
  const reply = findOwnReply(turnMessages);
  const recorded = listRecordedFiles(turnMessages);
  const shared = new Set(recorded.flatMap(({ path, isShared }) => (isShared ? [path] : [])));
  const isCodeResult = isProgramming(recorded);
  return steadyAtom(
    (get) => {
      const base = get(sessionFoldersAtomFamily(sessionId)).workingFolder;
      const changes = [sessionFileChangesAtom, sessionLiveFileChangesAtom].flatMap(
        (cell) => get(cell).get(sessionId) ?? [],
      );
      const files = collectRunArtifacts(turnMessages, changes, base);
      if (files.size === 0) return NO_ARTIFACTS;
      const places = findNamedFiles(reply, [...files.keys()]);
      const versions = get(versionsAtomFamily(sessionId));
      const missing = get(missingFilesAtom).get(sessionId);
      const ownFolder = get(sessionPathAtom).get(sessionId) ?? "";
      const isOfTurn = (path: string, activity: FileActivity) => {
        if (missing?.has(path) || pictures.has(baseName(path)) || AGENT_NOTES.test(path)) return false;
        if (places.has(path)) return true;
        // In a workspace, files in the session's own folder are drafts. If another run may have created the file, it
        // only counts if the reply names it.
        const isDraft = ownFolder !== base && isSameOrInside(ownFolder, path);
        return !isDraft && (activity.versions !== undefined || !shared.has(path));
      };
      return (
        [...files]
          .filter(([path, activity]) => isOfTurn(path, activity))
          .map(([path, activity]) => {
            const kind = classifyFileKind(path);
            return {
              ...activity,
              versions: versions.get(path)?.versions ?? activity.versions,
              path: isRootedPath(path) || !base ? path : `${base}/${path}`,
              name: baseName(path),
              folder: shownFolder(path, base ? [base] : []),
              kind,
              isResult: places.has(path) || !isProcessArtifact({ path, kind }) || (isCodeResult && isSourceFile(path)),
              place: places.get(path) ?? Number.MAX_SAFE_INTEGER,
            };
          })
          // The files that the reply names come first, in the same order.
          .sort((a, b) => a.place - b.place)
          .map(({ place: _, ...artifact }) => artifact)
      );
    },
    (a, b) => a.length === b.length && a.every((artifact, index) => sameArtifact(artifact, b[index]!)),
  );
}

/** The folder for the agent's plans and notes. */
const AGENT_NOTES = /[/\\]\.context[/\\]/;

/** Returns the last text of the agent itself, not of a delegated one. */
function findOwnReply(messages: SDKMessage[]): string {
  const texts = messages.map((message) =>
    message.type === "assistant" && !message.parent_tool_use_id ? (getMessageText(message)?.trim() ?? "") : "",
  );
  return texts.findLast((text) => text !== "") ?? "";
}

function sameArtifact(a: Artifact, b: Artifact): boolean {
  return (Object.keys(a) as (keyof Artifact)[]).every((key) => a[key] === b[key]);
}

/** The number of times that each file was written in the whole session. */
const versionsAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { messages } = get(sessionHistoryAtomFamily(sessionId));
    return buildFileActivity(messages, [], get(sessionFoldersAtomFamily(sessionId)).workingFolder);
  }),
);

// Missing files

const missingFilesAtom = sessionMapAtom<Set<string>>();
const CHECK_DELAY_MS = 300;

/**
 * Checks all files of the session together, and again whenever something in its folders changes. Called by the message
 * list.
 */
export function useMissingFiles(sessionId: string): void {
  const store = useStore();
  const written = useAtomValue(versionsAtomFamily(sessionId));
  const changed = useAtomValue(sessionLiveFileChangesAtom).get(sessionId);
  const version = useAtomValue(workspaceFilesVersionAtom);
  const { workingFolder: base } = useAtomValue(sessionFoldersAtomFamily(sessionId));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version means other files
  useEffect(() => {
    const paths = new Set([
      ...written.keys(),
      ...(changed ?? []).map(({ path }) => resolveAgainstBasePath(path, base)),
    ]);
    if (paths.size === 0) return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      try {
        const access = { sessionId, ...(base && { candidateBasePaths: [base] }) };
        const missing = new Set(await pageBridge.filterMissingFilePaths([...paths], access));
        if (!isWanted) return;
        store.set(missingFilesAtom, (all) => {
          const known = all.get(sessionId);
          return known && sameSet(known, missing) ? all : setMapKey(all, sessionId, missing);
        });
      } catch (error) {
        console.warn("[工作成果] 无法确认文件是否还在:", error);
      }
    }, CHECK_DELAY_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [store, sessionId, written, changed, version, base]);
}
