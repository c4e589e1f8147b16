// Opens a chat next to a session, either empty or with a question about a selected text.
import { atom, useStore } from "jotai";
import { toast } from "sonner";
import { replaceChatDraftAtom, selectedChatModelAtom } from "../state/chat.ts";
import { removeMapKey, setMapKey } from "../state/collections.ts";
import { type QuotedSelection, quotedSelectionAtom } from "../state/composer.ts";
import { sidePanelOpenAtomFamily, sidePanelTabAtom } from "../state/layout.ts";
import { defaultModelAtom } from "../state/models.ts";
import { chosenSideQuestionAtom, promptSidebarOpenAtom } from "./cells.ts";
import { quotedMessagesAtom } from "./quoted-message.ts";

/** Until a model has been selected for chats, they use the default model of new sessions. */
export const createSideConversationAtom = atom(
  null,
  async (get, set, sessionId: string, title: string, quote?: QuotedSelection, message?: string) => {
    const { modelId, channelId } = get(selectedChatModelAtom) ?? get(defaultModelAtom);
    const meta = await pageBridge.createConversation(title, modelId, channelId, sessionId);
    set(chosenSideQuestionAtom, (chosen) => removeMapKey(chosen, sessionId));
    if (quote) {
      set(replaceChatDraftAtom, meta.id, "我的问题：");
      set(quotedSelectionAtom, (quotes) => setMapKey(quotes, meta.id, quote));
      if (message) set(quotedMessagesAtom, (messages) => setMapKey(messages, meta.id, message));
    }
    // Closes the prompts. They could still be open from another chat, and would cover the input.
    set(promptSidebarOpenAtom, false);
  },
);

const isOpeningAtom = atom(false);

/**
 * Opens one chat at a time. `failure` contains the texts for the log and the notice. `message` is the whole message
 * that contains the quote. Without it, the model couldn't know what a word like "it" refers to.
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
