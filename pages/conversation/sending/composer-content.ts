// The content of the composer: the text, the attachments and a quote. It is removed from the composer when it is sent,
// and returned to it if that fails. Content that was added in the meantime is kept.

import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { rewriteSourceToDest } from "@velmora/shared/utils/moved-folder.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import type { Getter, Setter } from "jotai";
import type { MessageParts } from "../../rules/message-parts.ts";
import { baseName } from "../../rules/paths.ts";
import type { QuotedSelection } from "../../rules/selection-quotes.ts";
import { releaseAttachmentData } from "../../state/attachment-data.ts";
import { bumpMapKey, removeMapKey, setMapKey } from "../../state/collections.ts";
import {
  agentDraftHtmlAtom,
  agentDraftRevisionAtom,
  agentDraftsAtom,
  type PendingAttachment,
  quotedSelectionAtom,
  sessionInitialMessageAtom,
  sessionPendingAttachmentsAtomFamily,
} from "../../state/composer.ts";
import { plainTextToParagraphHtml } from "../composer/message-html.ts";

type Cells = { get: Getter; set: Setter };

export interface ComposerContent {
  text: string;
  /** The text with its chips. Undefined if the text doesn't come from the composer. */
  html?: string;
  attachments: PendingAttachment[];
  quote?: QuotedSelection;
  /** Whether the text was a suggestion instead of a draft. */
  isSuggestion?: boolean;
}

/**
 * Returns the content that would be sent now. If `suggestion` is given, it is sent instead of the draft, which stays in
 * the composer.
 */
export function readComposer({ get }: Pick<Cells, "get">, sessionId: string, suggestion?: string): ComposerContent {
  const draft = suggestion === undefined ? trimMessage(get(agentDraftsAtom).get(sessionId) ?? "") : "";
  const offered = suggestion ?? get(sessionInitialMessageAtom).get(sessionId) ?? "";
  return {
    text: draft || trimMessage(offered),
    ...(draft ? { html: get(agentDraftHtmlAtom).get(sessionId) } : { isSuggestion: true }),
    attachments: get(sessionPendingAttachmentsAtomFamily(sessionId)),
    quote: get(quotedSelectionAtom).get(sessionId),
  };
}

/** Removes the content that `readComposer` has just returned. */
export function takeFromComposer({ set }: Pick<Cells, "set">, sessionId: string, content: ComposerContent): void {
  if (!content.isSuggestion) {
    set(agentDraftsAtom, (drafts) => removeMapKey(drafts, sessionId));
    set(agentDraftHtmlAtom, (drafts) => removeMapKey(drafts, sessionId));
    set(agentDraftRevisionAtom, (revisions) => bumpMapKey(revisions, sessionId));
  }
  set(sessionInitialMessageAtom, (all) => removeMapKey(all, sessionId));
  set(sessionPendingAttachmentsAtomFamily(sessionId), []);
  set(quotedSelectionAtom, (quotes) => removeMapKey(quotes, sessionId));
}

export function returnToComposer(cells: Cells, sessionId: string, content: ComposerContent): void {
  const { get, set } = cells;
  const { text, html, attachments, quote, isSuggestion } = content;
  if (isSuggestion && !get(sessionInitialMessageAtom).has(sessionId)) {
    if (text) set(sessionInitialMessageAtom, (all) => setMapKey(all, sessionId, text));
  } else {
    addToDraft(cells, sessionId, text, html);
  }
  set(sessionPendingAttachmentsAtomFamily(sessionId), (present) => [
    ...attachments.filter((file) => !present.some((other) => other.id === file.id)),
    ...present,
  ]);
  if (!quote) return;
  // The composer can hold only one quote. If there is one already, the returning one becomes part of the text.
  if (get(quotedSelectionAtom).has(sessionId)) addToDraft(cells, sessionId, quote.text.replace(/^/gm, "> "));
  else set(quotedSelectionAtom, (quotes) => setMapKey(quotes, sessionId, quote));
}

/** Changes the paths in the draft and its attachments after the session's own folder was moved. */
export function moveContent({ get, set }: Cells, sessionId: string, source: string, target: string): void {
  // If the session works in the workspace's folder, that folder doesn't move.
  if (baseName(source) !== sessionId) return;
  const follow = (text: string) => rewriteSourceToDest(text, source, target);
  const draft = get(agentDraftsAtom).get(sessionId);
  if (draft && follow(draft) !== draft) {
    const html = get(agentDraftHtmlAtom).get(sessionId);
    const moved = html && rewriteSourceToDest(html, escapeMarkup(source), escapeMarkup(target));
    set(agentDraftRevisionAtom, (revisions) => bumpMapKey(revisions, sessionId));
    set(agentDraftsAtom, (drafts) => setMapKey(drafts, sessionId, follow(draft)));
    if (moved) set(agentDraftHtmlAtom, (drafts) => setMapKey(drafts, sessionId, moved));
  }
  set(sessionPendingAttachmentsAtomFamily(sessionId), (files) =>
    files.map((file) => (file.sourcePath ? { ...file, sourcePath: follow(file.sourcePath) } : file)),
  );
  const quote = get(quotedSelectionAtom).get(sessionId);
  if (!quote) return;
  set(quotedSelectionAtom, (quotes) => setMapKey(quotes, sessionId, { ...quote, filePath: follow(quote.filePath) }));
}

/** Adds a text to the end of the draft, after an empty line. */
export function addToDraft({ get, set }: Cells, sessionId: string, text: string, html = ""): void {
  if (!text) return;
  const draft = (get(agentDraftsAtom).get(sessionId) ?? "").trimEnd();
  const draftHtml = get(agentDraftHtmlAtom).get(sessionId) || plainTextToParagraphHtml(draft);
  const joinedHtml = draft ? draftHtml + (html || plainTextToParagraphHtml(text)) : html;
  set(agentDraftRevisionAtom, (revisions) => bumpMapKey(revisions, sessionId));
  set(agentDraftsAtom, (drafts) => setMapKey(drafts, sessionId, draft ? `${draft}\n\n${text}` : text));
  set(agentDraftHtmlAtom, (drafts) =>
    joinedHtml ? setMapKey(drafts, sessionId, joinedHtml) : removeMapKey(drafts, sessionId),
  );
}

/** Converts a message that couldn't be sent to the composer's content. Its files are already saved. */
export function toComposerContent({ text, attachments = [], quotedSelection }: MessageParts): ComposerContent {
  return {
    text,
    attachments: attachments.map(({ targetPath, ...file }) => ({
      ...file,
      id: crypto.randomUUID(),
      sourcePath: targetPath,
    })),
    quote: quotedSelection,
  };
}

/** Releases the memory and the stored data of attachments that were sent. */
export function releaseAttachments(attachments: PendingAttachment[]): void {
  for (const { id, previewUrl } of attachments) {
    releaseAttachmentData(id);
    if (previewUrl?.startsWith("blob:")) URL.revokeObjectURL(previewUrl);
  }
}
