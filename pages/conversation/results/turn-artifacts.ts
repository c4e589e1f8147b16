// The files that were created or changed in a turn, for the list below it.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { isNetworkPath } from "@velmora/shared/utils/path-compare.ts";
import { type Atom, atom, useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import {
  buildFileActivity,
  classifyFileKind,
  type FileActivity,
  type FileKind,
  listAgentFiles,
  roleOf,
} from "../../rules/artifacts.ts";
import { baseName, isRootedPath, isSameOrInside, placeInOwnFolder, shownFolder } from "../../rules/paths.ts";
import { steadyAtom } from "../../state/cells.ts";
import { setMapKey } from "../../state/collections.ts";
import { workspaceFilesVersionAtom } from "../../state/files.ts";
import { agentMessagesAtom } from "../../state/messages.ts";
import { sessionFamily, sessionMapAtom } from "../../state/session-cells.ts";
import { sessionPathAtom, workspacesAtom } from "../../state/sessions.ts";
import { sessionFoldersAtomFamily } from "../folders.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { getMessageText } from "../messages/message-text.ts";
import { collectToolReports } from "../messages/tool-results.ts";
import { parseUserMessageText } from "../messages/user-message-text.ts";

export interface Artifact extends FileActivity {
  path: string;
  name: string;
  /** The folder that is shown before the name. */
  folder: string;
  kind: FileKind;
  /** Whether the file is a result for the person, not an intermediate file. */
  isResult: boolean;
  /** Whether it is the session's copy of an attached file. The person's own file hasn't changed. */
  isCopy: boolean;
  /** Whether the file was renamed, moved or deleted. Then it is only listed if the reply names it. */
  isGone: boolean;
}

type Named = Pick<Artifact, "folder" | "name">;

/** Joins the names of files. If several shown files have the same name, its folder is added. */
export function joinNames(files: Named[], shown = files): string {
  const counts = Map.groupBy(shown, ({ name }) => name);
  return files.map(({ folder, name }) => (counts.get(name)!.length > 1 ? folder + name : name)).join(" · ");
}

const NO_ARTIFACTS: Artifact[] = [];
const UNNAMED = Number.MAX_SAFE_INTEGER;

/**
 * Returns the files of one turn. Each turn has its own cell, so that finished turns aren't rendered again when the
 * current run writes a file. Pictures that are already shown in the turn are left out.
 */
export function createTurnArtifactsAtom(sessionId: string, turnMessages: SDKMessage[]): Atom<Artifact[]> {
  const reports = [...collectToolReports(turnMessages).results.values()];
  const pictures = new Set(reports.flatMap(({ images = [] }) => images.map(({ filename }) => filename)));
  return steadyAtom(
    (get) => {
      const base = get(sessionFoldersAtomFamily(sessionId)).workingFolder;
      const files = listAgentFiles(turnMessages, base);
      if (files.size === 0) return NO_ARTIFACTS;
      const versions = get(versionsAtomFamily(sessionId));
      const { missing, changedAt, movedTo } = get(fileStatesAtom).get(sessionId) ?? {};
      const ownFolder = get(sessionPathAtom).get(sessionId) ?? "";
      const copies = get(copiesAtomFamily(sessionId));
      // The files that the reply names come first, in the same order.
      const inOrder = [...files].sort(([, a], [, b]) => (a.namedAt ?? UNNAMED) - (b.namedAt ?? UNNAMED));
      return inOrder.flatMap(([path, file]) => {
        const role = roleOf(path, file, ownFolder, base);
        const isGone = missing?.has(path) === true;
        if (!role || (isGone && file.namedAt === undefined) || pictures.has(baseName(path))) return [];
        return {
          ...file,
          ...countVersions(file, versions.get(path) ?? file, changedAt?.get(path)),
          // The card shows and opens the file as it is now. A later turn or the person may have changed it.
          updatedAt: changedAt?.get(path) ?? file.updatedAt,
          path: isRootedPath(path) || !base ? path : `${base}/${path}`,
          name: baseName(path),
          // The session's own folder is named by an id, which says nothing to people.
          folder: shownFolder(movedTo?.get(path) ?? path, [base ?? "", ownFolder].filter(Boolean), get(workspacesAtom)),
          kind: classifyFileKind(path),
          isResult: role === "result",
          isCopy: copies.has(placeInOwnFolder(path, sessionId)),
          isGone,
        };
      });
    },
    (a, b) => a.length === b.length && a.every((artifact, index) => sameArtifact(artifact, b[index]!)),
  );
}

/**
 * The numbers on a file's card. Only the agent's file tools are counted, so a number is left out if a command or the
 * person has written the file as well. Nothing was changed in a file that is new.
 */
export function countVersions(
  ofTurn: FileActivity,
  ofSession: FileActivity,
  changedAt = 0,
): Pick<FileActivity, "versions" | "changes"> {
  const isAsLeftBy = ({ writtenAt = 0, hasOtherChanges }: FileActivity) => changedAt <= writtenAt && !hasOtherChanges;
  return {
    versions: isAsLeftBy(ofSession) && ofSession.existedBefore !== true ? ofSession.versions : undefined,
    changes: isAsLeftBy(ofTurn) && ofTurn.existedBefore !== false ? ofTurn.changes : undefined,
  };
}

function sameArtifact(a: Artifact, b: Artifact): boolean {
  return (Object.keys(a) as (keyof Artifact)[]).every((key) => a[key] === b[key]);
}

/** The attached files that were copied into the session's folder, by their place in it. */
const copiesAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const attached = get(sessionHistoryAtomFamily(sessionId)).messages.flatMap((message) => {
      const text = message.type === "user" ? getMessageText(message) : null;
      return text?.includes("<attached_files>") ? parseUserMessageText(text).files : [];
    });
    return new Set(attached.map(({ path }) => placeInOwnFolder(path, sessionId)).filter(Boolean));
  }),
);

/** The number of times that each file was written in the whole session. */
const versionsAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { messages } = get(sessionHistoryAtomFamily(sessionId));
    return buildFileActivity(messages, get(sessionFoldersAtomFamily(sessionId)).workingFolder);
  }),
);

// The files as they are now

interface FileStates {
  missing: Set<string>;
  changedAt: Map<string, number>;
  /** Where the files are that were moved together with their folder. */
  movedTo: Map<string, string>;
}

const fileStatesAtom = sessionMapAtom<FileStates>();
const CHECK_DELAY_MS = 300;

/**
 * Checks all files of the session together, and again whenever something in its folders changes. Called by the message
 * list.
 */
export function useFileStates(sessionId: string): void {
  const store = useStore();
  const written = useAtomValue(versionsAtomFamily(sessionId));
  const version = useAtomValue(workspaceFilesVersionAtom);
  const { workingFolder: base } = useAtomValue(sessionFoldersAtomFamily(sessionId));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version means other files
  useEffect(() => {
    const live = store.get(agentMessagesAtom).get(sessionId) ?? [];
    const paths = new Set([...written.keys(), ...buildFileActivity(live, base).keys()]);
    if (paths.size === 0) return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      try {
        const access = { sessionId, ...(base && { candidateBasePaths: [base] }) };
        const missing = new Set(await pageBridge.filterMissingFilePaths([...paths], access));
        const found = [...paths].filter((path) => !missing.has(path));
        const asked = { ...access, unasked: true };
        const times = await pageBridge.getFileTimes(found, asked);
        // A file outside of the session's folders isn't reported as missing, but has no time then. Those on other
        // computers aren't looked at.
        for (const [index, path] of found.entries())
          if (times[index] === null && !isNetworkPath(path)) missing.add(path);
        if (!isWanted) return;
        const changedAt = new Map(found.flatMap((path, index) => (times[index] ? [[path, times[index]]] : [])));
        const elsewhere = found.filter((path) => !missing.has(path) && base && !isSameOrInside(base, path));
        const places = elsewhere.length > 0 ? await pageBridge.locateFilePaths(elsewhere, asked) : [];
        if (!isWanted) return;
        const movedTo = new Map(elsewhere.flatMap((path, index) => (places[index] ? [[path, places[index]]] : [])));
        store.set(fileStatesAtom, (all) => setMapKey(all, sessionId, { missing, changedAt, movedTo }));
      } catch (error) {
        console.warn("[工作成果] 无法确认文件的状态:", error);
      }
    }, CHECK_DELAY_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [store, sessionId, written, version, base]);
}
