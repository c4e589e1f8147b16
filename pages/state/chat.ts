// What the shell and other areas know of plain chat. The rest of its state lies in `pages/chat`.
import type { ConversationMeta } from "@velmora/shared/types/chat.ts";
import { atom } from "jotai";
import type { ModelChoice } from "../rules/channels.ts";
import { isPlainRecord, storedAtom } from "./cells.ts";
import { bumpMapKey, removeMapKey, setMapKey } from "./collections.ts";
import { isText, keptMapAtom } from "./kept-map.ts";
import { forgetSessionsAtom, sessionMapAtom } from "./session-cells.ts";

export const conversationsAtom = atom<ConversationMeta[]>([]);
/** True once the conversations at start have arrived or failed. */
export const areConversationsLoadedAtom = atom(false);

/** Takes what the core has told. Of a conversation that is gone, the page forgets all it knows. */
export const takeConversationsAtom = atom(null, (get, set, conversations: ConversationMeta[]) => {
  const left = new Set(conversations.map(({ id }) => id));
  const gone = get(conversationsAtom).flatMap(({ id }) => (left.has(id) ? [] : id));
  set(conversationsAtom, conversations);
  if (gone.length > 0) set(forgetSessionsAtom, gone, true);
});

/** The chat that the active tab shows, if any. */
export const currentConversationIdAtom = atom<string | null>(null);

const isModelChoice = (value: unknown): value is ModelChoice =>
  isPlainRecord(value) && typeof value.channelId === "string" && typeof value.modelId === "string";

/** The model of conversations that haven't chosen one. */
export const selectedChatModelAtom = storedAtom<ModelChoice | null>("velmora-selected-model", null, isModelChoice);

// Drafts, by conversation: the text, and a number that tells the input to read it again.

export const chatDraftsAtom = sessionMapAtom("session", keptMapAtom("chat", isText));
export const chatDraftRevisionAtom = atom(new Map<string, number>());

/** Used by the input while the person types. A blank text is removed. */
export const typeChatDraftAtom = atom(null, (_get, set, id: string, text: string) =>
  set(chatDraftsAtom, (drafts) => (text.trim() ? setMapKey(drafts, id, text) : removeMapKey(drafts, id))),
);

/** Used by everybody else: also makes the input read the new text. */
export const replaceChatDraftAtom = atom(null, (_get, set, id: string, text: string) => {
  set(typeChatDraftAtom, id, text);
  set(chatDraftRevisionAtom, (revisions) => bumpMapKey(revisions, id));
});
