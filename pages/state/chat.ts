// The state of plain chats that the shell and other areas need. The rest is in `pages/chat`.
import type { ConversationMeta } from "@velmora/shared/types/chat.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { atom } from "jotai";
import type { ModelChoice } from "../rules/model-channels.ts";
import { storedAtom } from "./cells.ts";
import { bumpMapKey, removeMapKey, setMapKey } from "./collections.ts";
import { isText, keptMapAtom } from "./kept-map.ts";
import { forgetSessionsAtom, sessionMapAtom } from "./session-cells.ts";

export const conversationsAtom = atom<ConversationMeta[]>([]);
/** True after the conversations were loaded or loading has failed. */
export const areConversationsLoadedAtom = atom(false);

/** Updates the list with the core's data. The state of deleted conversations is removed. */
export const takeConversationsAtom = atom(null, (get, set, conversations: ConversationMeta[]) => {
  const left = new Set(conversations.map(({ id }) => id));
  const gone = get(conversationsAtom).flatMap(({ id }) => (left.has(id) ? [] : id));
  set(conversationsAtom, conversations);
  if (gone.length > 0) set(forgetSessionsAtom, gone, true);
});

/** The chat in the active tab, or null if it shows something else. */
export const currentConversationIdAtom = atom<string | null>(null);

const isModelChoice = (value: unknown): value is ModelChoice =>
  isRecord(value) && typeof value.channelId === "string" && typeof value.modelId === "string";

/** The model for conversations without their own choice. */
export const selectedChatModelAtom = storedAtom<ModelChoice | null>("velmora-selected-model", null, isModelChoice);

// Drafts by conversation. The number is increased to make the input read the text again.

export const chatDraftsAtom = sessionMapAtom("session", keptMapAtom("chat", isText));
export const chatDraftRevisionAtom = atom(new Map<string, number>());

/** For the input while the person is typing. An empty text is removed. */
export const typeChatDraftAtom = atom(null, (_get, set, id: string, text: string) =>
  set(chatDraftsAtom, (drafts) => (text.trim() ? setMapKey(drafts, id, text) : removeMapKey(drafts, id))),
);

/** For everything else. Also makes the input read the new text. */
export const replaceChatDraftAtom = atom(null, (_get, set, id: string, text: string) => {
  set(typeChatDraftAtom, id, text);
  set(chatDraftRevisionAtom, (revisions) => bumpMapKey(revisions, id));
});
