// What stands in the composer of each session and is not sent yet, and what waits behind a run.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import { VELMORA_DEFAULT_PERMISSION_MODE } from "@velmora/shared/config/permission-modes.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { atom, type PrimitiveAtom } from "jotai";
import type { QueuedMessage } from "../rules/queued-message.ts";
import type { QuotedSelection } from "../rules/selection-quotes.ts";
import { ATTACHMENTS, CHAT_ATTACHMENTS, releaseAttachmentData } from "./attachment-data.ts";
import { applyUpdate, isPlainRecord, type Update } from "./cells.ts";
import { removeMapKey, setMapKey, setMapList } from "./collections.ts";
import { isText, keptMapAtom } from "./kept-map.ts";
import { onSessionForgotten, sessionFamily, sessionMapAtom, sessionSetAtom } from "./session-cells.ts";
import { currentAgentSessionIdAtom, sessionsByIdAtom } from "./sessions.ts";

// Drafts: the text, the same with its chips, and a number that tells the composer to read both again. A session that is
// put away may come back, and what was written in it is still there.

export const agentDraftsAtom = sessionMapAtom("session", keptMapAtom("composer", isText));
export const agentDraftAtomFamily = sessionFamily((id) => atom((get) => get(agentDraftsAtom).get(id) ?? ""));
export const agentDraftHtmlAtom = sessionMapAtom("session", keptMapAtom("composer-html", isText));
export const agentDraftHtmlAtomFamily = sessionFamily((id) => atom((get) => get(agentDraftHtmlAtom).get(id) ?? ""));
export const agentDraftRevisionAtom = sessionMapAtom<number>("session");
export const agentDraftRevisionAtomFamily = sessionFamily((id) =>
  atom((get) => get(agentDraftRevisionAtom).get(id) ?? 0),
);

/** Writing a blank text deletes the draft. Without a current session it reads "" and takes nothing. */
export const currentAgentDraftAtom = atom(
  (get) => get(agentDraftsAtom).get(get(currentAgentSessionIdAtom) ?? "") ?? "",
  (get, set, text: string) => {
    const id = get(currentAgentSessionIdAtom);
    if (id) set(agentDraftsAtom, (drafts) => (text.trim() ? setMapKey(drafts, id, text) : removeMapKey(drafts, id)));
  },
);

// Attachments and attached paths

export interface PendingAttachment {
  id: string;
  filename: string;
  mediaType: string;
  size: number;
  /** Shown as a small picture. A "blob:" address is revoked when the attachment goes. */
  previewUrl?: string;
  /** A file that is sent by its path, without its bytes. */
  sourcePath?: string;
  /** A text file that the page wrote from the clipboard, and that may still be edited. */
  isClipboardDraft?: boolean;
  /** An earlier page has left it here. This one hasn't looked yet whether its file is still there. */
  isFromEarlier?: boolean;
}

const isAttachment = (value: unknown): value is PendingAttachment =>
  isPlainRecord(value) && isText(value.id) && isText(value.filename) && typeof value.mediaType === "string";

const pendingAttachmentsAtom = (place: string) =>
  sessionMapAtom(
    "session",
    keptMapAtom(
      place,
      (value): value is PendingAttachment[] => Array.isArray(value) && value.every(isAttachment),
      (attachments) => attachments.map(({ previewUrl: _, ...attachment }) => ({ ...attachment, isFromEarlier: true })),
    ),
  );

export const sessionPendingAttachmentsAtom = pendingAttachmentsAtom(ATTACHMENTS);
export const sessionPendingAttachmentsAtomFamily = sessionFamily((id) =>
  sessionListAtom(sessionPendingAttachmentsAtom, id),
);
const chatPendingAttachmentsAtom = pendingAttachmentsAtom(CHAT_ATTACHMENTS);
export const chatPendingAttachmentsAtomFamily = sessionFamily((id) => sessionListAtom(chatPendingAttachmentsAtom, id));

onSessionForgotten((set, id) => {
  for (const cell of [sessionPendingAttachmentsAtom, chatPendingAttachmentsAtom]) {
    set(cell, (attachments) => {
      for (const { id: attachment, previewUrl } of attachments.get(id) ?? []) {
        releaseAttachmentData(attachment);
        if (previewUrl?.startsWith("blob:")) URL.revokeObjectURL(previewUrl);
      }
      return attachments;
    });
  }
}, "session");

export const sessionAttachedFilesAtom = sessionMapAtom<string[]>("session");
export const sessionAttachedDirsAtom = sessionMapAtom<string[]>("session");

/** Takes over the attached paths from the core's record, for instance after a move to another workspace. */
export const takeAttachedPathsAtom = atom(null, (_get, set, record: AgentSessionMeta) => {
  set(sessionAttachedFilesAtom, (all) => setMapKey(all, record.id, record.attachedFiles ?? []));
  set(sessionAttachedDirsAtom, (all) => setMapKey(all, record.id, record.attachedDirectories ?? []));
});

/** By workspace id. */
export const workspaceAttachedFilesAtom = atom(new Map<string, string[]>());
export const workspaceAttachedDirsAtom = atom(new Map<string, string[]>());

// Quotes

export type { QuotedSelection };

export const quotedSelectionAtom = sessionMapAtom(
  "session",
  keptMapAtom(
    "quotes",
    (value): value is QuotedSelection =>
      isPlainRecord(value) && isText(value.text) && typeof value.filePath === "string",
  ),
);
export const currentQuotedSelectionAtom = atom(
  (get) => get(quotedSelectionAtom).get(get(currentAgentSessionIdAtom) ?? "") ?? null,
);

// Sending

/** A message that is sent when the composer is empty: a suggestion, or what another page carried over. */
export const sessionInitialMessageAtom = sessionMapAtom<string>("session");

/** Mirrors the core's queue of the session. */
export const queuedMessagesAtom = sessionMapAtom<QueuedMessage[]>("session");
export const queuedMessagesAtomFamily = sessionFamily((id) => sessionListAtom(queuedMessagesAtom, id));

/** A message that the view of its session sends by itself as soon as it is ready. */
export interface PendingAutoSend {
  sessionId: string;
  message: string;
  /** Further folders that the run may read. */
  additionalDirectories?: string[];
}

const pendingAutoSends = sessionMapAtom<PendingAutoSend>("session");

/** Hands a message over. Each session keeps its own, so that two in a row both arrive. */
export const pendingAutoSendAtom = atom(null, (_get, set, pending: PendingAutoSend) => {
  set(pendingAutoSends, (all) => setMapKey(all, pending.sessionId, pending));
});

/** The session's own message. Its view sets it to null when it takes it. */
export const pendingAutoSendAtomFamily = sessionFamily((id) =>
  atom(
    (get) => get(pendingAutoSends).get(id) ?? null,
    (_get, set, _taken: null) => set(pendingAutoSends, (all) => removeMapKey(all, id)),
  ),
);

// Permission mode

export const planModeSessionsAtom = sessionSetAtom("session");
/** What was chosen here, or reported by the run. It takes precedence over the mode in the session's record. */
export const sessionPermissionModeAtom = sessionMapAtom<VelmoraPermissionMode>("session");
export const defaultPermissionModeAtom = atom(VELMORA_DEFAULT_PERMISSION_MODE);
export const sessionRecordPermissionModeAtomFamily = sessionFamily((id) =>
  atom((get) => get(sessionsByIdAtom).get(id)?.permissionMode),
);

const EMPTY: never[] = [];

/** One session's list in a cell of lists. Writing an empty one deletes the entry. */
function sessionListAtom<Item>(lists: PrimitiveAtom<Map<string, Item[]>>, id: string) {
  return atom(
    (get): Item[] => get(lists).get(id) ?? EMPTY,
    (_get, set, update: Update<Item[]>) =>
      set(lists, (all) => setMapList(all, id, applyUpdate(all.get(id) ?? EMPTY, update))),
  );
}
