// The ways to a chat beside a session: an empty one, or one about a selected text.
import { atom, useStore } from "jotai";
import { toast } from "sonner";
import { replaceChatDraftAtom, selectedChatModelAtom } from "../state/chat.ts";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { type QuotedSelection, quotedSelectionAtom } from "../state/composer.ts";
import { sidePanelOpenAtomFamily, sidePanelTabAtom } from "../state/layout.ts";
import { defaultAgentChannelIdAtom, defaultAgentModelIdAtom } from "../state/models.ts";
import { chosenSideQuestionAtom, promptSidebarOpenAtom } from "./cells.ts";
import { quotedMessagesAtom } from "./quoted-message.ts";

/** Until a model has been chosen for chats, they take that of new sessions. */
export const createSideConversationAtom = atom(
  null,
  async (get, set, sessionId: string, title: string, quote?: QuotedSelection, message?: string) => {
    const model = get(selectedChatModelAtom);
    const meta = await pageBridge.createConversation(
      title,
      model?.modelId ?? get(defaultAgentModelIdAtom) ?? undefined,
      model?.channelId ?? get(defaultAgentChannelIdAtom) ?? undefined,
      sessionId,
    );
    set(chosenSideQuestionAtom, (chosen) => removeMapKey(chosen, sessionId));
    if (quote) {
      set(replaceChatDraftAtom, meta.id, "我的问题：");
      set(quotedSelectionAtom, (quotes) => setMapKey(quotes, meta.id, quote));
      if (message) set(quotedMessagesAtom, (messages) => setMapKey(messages, meta.id, message));
    }
    // Closes the prompts, which would cover the input if they were left open in another chat.
    set(promptSidebarOpenAtom, false);
  },
);

const isOpeningAtom = atom(false);

/**
 * Opens one chat at a time. `failure` says what is logged and shown when that fails. `message` is the whole message
 * that the quote comes from: without it, no model could explain a word like "it".
 */
export function useOpenSideQuestion(failure: { log: string; notice: string }) {
  const store = useStore();
  return async function openSideQuestion(
    sessionId: string,
    title: string,
    quote: QuotedSelection,
    message?: string,
  ): Promise<void> {
    if (store.get(isOpeningAtom)) return;
    store.set(isOpeningAtom, true);
    try {
      await store.set(createSideConversationAtom, sessionId, title, quote, message);
      store.set(sidePanelTabAtom, (tabs) => setMapKey(tabs, sessionId, "chat"));
      store.set(sidePanelOpenAtomFamily(sessionId), true);
    } catch (error) {
      console.error(failure.log, error);
      toast.error(failure.notice);
    } finally {
      store.set(isOpeningAtom, false);
    }
  };
}
