// The content of each session's composer, and the queued messages.
import { VELMORA_DEFAULT_PERMISSION_MODE } from "@velmora/shared/config/permission-modes.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { atom, type PrimitiveAtom } from "jotai";
import type { QueuedMessage } from "../rules/queued-message.ts";
import type { QuotedSelection } from "../rules/selection-quotes.ts";
import { ATTACHMENTS, CHAT_ATTACHMENTS, releaseAttachmentData } from "./attachment-data.ts";
import { applyUpdate, type Update } from "./cells.ts";
import { removeMapKey, setMapKey, setMapList } from "./collections.ts";
import { isText, keptMapAtom } from "./kept-map.ts";
import { onSessionForgotten, sessionFamily, sessionMapAtom, sessionSetAtom } from "./session-cells.ts";
import { currentAgentSessionIdAtom } from "./sessions.ts";

// Drafts as text and as HTML with chips, and a number that is increased to make the composer read both again. The
// drafts of archived sessions are kept, because those can be restored.

export const agentDraftsAtom = sessionMapAtom("session", keptMapAtom("composer", isText));
export const agentDraftAtomFamily = sessionFamily((id) => atom((get) => get(agentDraftsAtom).get(id) ?? ""));
export const agentDraftHtmlAtom = sessionMapAtom("session", keptMapAtom("composer-html", isText));
export const agentDraftHtmlAtomFamily = sessionFamily((id) => atom((get) => get(agentDraftHtmlAtom).get(id) ?? ""));
export const agentDraftRevisionAtom = sessionMapAtom<number>("session");
export const agentDraftRevisionAtomFamily = sessionFamily((id) =>
  atom((get) => get(agentDraftRevisionAtom).get(id) ?? 0),
);

/** Writing an empty text deletes the draft. Without a current session, the value is "" and can't be changed. */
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
  /** The URL of a preview picture. A "blob:" URL is revoked when the attachment is removed. */
  previewUrl?: string;
  /** The path of a file that is sent without its content. */
  sourcePath?: string;
  /** Whether the text file was created from the clipboard and can still be edited. */
  isClipboardDraft?: boolean;
  /**
   * Whether the attachment was added before the page was reloaded. It hasn't been checked yet whether its file still
   * exists.
   */
  isFromEarlier?: boolean;
}

const isAttachment = (value: unknown): value is PendingAttachment =>
  isRecord(value) && isText(value.id) && isText(value.filename) && typeof value.mediaType === "string";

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

/** By workspace id. The attached paths of a session are in its record. */
export const workspaceAttachedFilesAtom = atom(new Map<string, string[]>());
export const workspaceAttachedDirsAtom = atom(new Map<string, string[]>());

// Quotes

export type { QuotedSelection };

export const quotedSelectionAtom = sessionMapAtom(
  "session",
  keptMapAtom(
    "quotes",
    (value): value is QuotedSelection => isRecord(value) && isText(value.text) && typeof value.filePath === "string",
  ),
);
export const currentQuotedSelectionAtom = atom(
  (get) => get(quotedSelectionAtom).get(get(currentAgentSessionIdAtom) ?? "") ?? null,
);

// Sending

/** A message that is sent if the composer is empty: a suggestion, or a text from another page. */
export const sessionInitialMessageAtom = sessionMapAtom<string>("session");

/** The core's queue for each session. */
export const queuedMessagesAtom = sessionMapAtom<QueuedMessage[]>("session");
export const queuedMessagesAtomFamily = sessionFamily((id) => sessionListAtom(queuedMessagesAtom, id));

/** A message that is sent automatically as soon as the view of its session is ready. */
export interface PendingAutoSend {
  sessionId: string;
  message: string;
  /** Additional folders that the run may read. */
  additionalDirectories?: string[];
}

const pendingAutoSends = sessionMapAtom<PendingAutoSend>("session");

/** Sets the message of a session. Each session has its own, so that several in a row are all sent. */
export const pendingAutoSendAtom = atom(null, (_get, set, pending: PendingAutoSend) => {
  set(pendingAutoSends, (all) => setMapKey(all, pending.sessionId, pending));
});

/** The message of one session. Its view sets it to null before sending it. */
export const pendingAutoSendAtomFamily = sessionFamily((id) =>
  atom(
    (get) => get(pendingAutoSends).get(id) ?? null,
    (_get, set, _taken: null) => set(pendingAutoSends, (all) => removeMapKey(all, id)),
  ),
);

// Permission mode

/** Sessions whose run is in plan mode. That of a scheduled task needn't have the mode of its session. */
export const planModeSessionsAtom = sessionSetAtom("session");
export const defaultPermissionModeAtom = atom(VELMORA_DEFAULT_PERMISSION_MODE);

const EMPTY: never[] = [];

/** A cell for the list of one session. Writing an empty list deletes the entry. */
function sessionListAtom<Item>(lists: PrimitiveAtom<Map<string, Item[]>>, id: string) {
  return atom(
    (get): Item[] => get(lists).get(id) ?? EMPTY,
    (_get, set, update: Update<Item[]>) =>
      set(lists, (all) => setMapList(all, id, applyUpdate(all.get(id) ?? EMPTY, update))),
  );
}
