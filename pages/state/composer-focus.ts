// Shows and focuses a session's composer after a file or a quote was added to it.
import { atom, useSetAtom } from "jotai";
import { getMimeTypeForFileName } from "../rules/paths.ts";
import { setMember } from "./collections.ts";
import { sessionPendingAttachmentsAtomFamily } from "./composer.ts";
import { draftSessionIdsAtom, sessionsByIdAtom } from "./sessions.ts";
import { openTabAtom, selectTabTargetAtom } from "./tab-navigation.ts";
import { activeTabIdAtom, tabsAtom } from "./tabs.ts";

export const FOCUS_INPUT_EVENT = "velmora:focus-input";

/** Focuses the composer after the view was rendered, unless the person has switched to another tab in the meantime. */
const focusComposerAtom = atom(null, (get, _set, tabId: string) => {
  const later = (step: () => void) => requestAnimationFrame(() => requestAnimationFrame(step));
  later(() => {
    if (get(activeTabIdAtom) === tabId) window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT));
  });
});

/** Switches to the session's tab. Returns false if there is none. */
const focusSessionAtom = atom(null, (get, set, sessionId: string): boolean => {
  const tab = get(tabsAtom).find((candidate) => candidate.type === "agent" && candidate.sessionId === sessionId);
  if (!tab) return false;
  set(activeTabIdAtom, tab.id);
  set(selectTabTargetAtom, tab);
  set(focusComposerAtom, tab.id);
  return true;
});

export interface FileToAttach {
  sessionId: string;
  path: string;
  name: string;
}

const attachFileAtom = atom(null, (get, set, { sessionId, path, name }: FileToAttach) => {
  const title = get(sessionsByIdAtom).get(sessionId)?.title ?? name;
  set(openTabAtom, { type: "agent", sessionId, title }, { restorePreview: false });
  set(draftSessionIdsAtom, (drafts) => setMember(drafts, sessionId, false));
  set(sessionPendingAttachmentsAtomFamily(sessionId), (attachments) =>
    attachments.some((attachment) => attachment.sourcePath === path)
      ? attachments
      : [
          ...attachments,
          {
            id: crypto.randomUUID(),
            filename: name,
            sourcePath: path,
            size: 0,
            mediaType: getMimeTypeForFileName(name),
          },
        ],
  );
  set(focusComposerAtom, sessionId);
});

export function useFocusAgentSession() {
  return useSetAtom(focusSessionAtom);
}

export function useAttachFileAndFocusComposer() {
  return useSetAtom(attachFileAtom);
}
