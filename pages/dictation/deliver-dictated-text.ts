// Inserts dictated text in the main window: into the field that last had the focus, otherwise into the draft of the
// active session or of a new one. The text is never discarded.
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { DICTATED_TEXT_EVENT } from "../conversation/composer/dictated-text.ts";
import { focusConversationInput } from "../conversation/conversation-target.ts";
import { createSessionAtom } from "../conversation/create-session.ts";
import { batch } from "../state/batch.ts";
import { chatDraftsAtom, replaceChatDraftAtom } from "../state/chat.ts";
import { bumpMapKey, removeMapKey, setMapKey } from "../state/collections.ts";
import { agentDraftHtmlAtom, agentDraftRevisionAtom, agentDraftsAtom } from "../state/composer.ts";
import { mainViewAtom } from "../state/navigation.ts";
import { currentAgentSessionIdAtom } from "../state/sessions.ts";
import { activeTabAtom } from "../state/tabs.ts";

export function deliverDictatedText(store: Store, dictated: string): void {
  const text = dictated.trim();
  if (!text) return;
  const isTaken = !window.dispatchEvent(new CustomEvent(DICTATED_TEXT_EVENT, { detail: { text }, cancelable: true }));
  if (isTaken || addToActiveDraft(store, text)) focusConversationInput(store.get(activeTabAtom));
  else void addToNewSession(store, text);
}

async function addToNewSession(store: Store, text: string): Promise<void> {
  if (await store.set(createSessionAtom, { draft: true })) {
    addToActiveDraft(store, text);
    focusConversationInput(store.get(activeTabAtom));
  } else {
    await pageBridge.writeClipboardText(text);
    toast.info("听写的文字已复制到剪贴板");
  }
}

function addToActiveDraft(store: Store, text: string): boolean {
  const tab = store.get(activeTabAtom);
  const sessionId = tab ? tab.sessionId : store.get(currentAgentSessionIdAtom);
  if (!sessionId) return false;
  store.set(mainViewAtom, "conversations");
  if (tab?.type === "chat") {
    const draft = store.get(chatDraftsAtom).get(sessionId);
    store.set(replaceChatDraftAtom, sessionId, draft ? `${draft}\n${text}` : text);
    return true;
  }
  if (tab && tab.type !== "agent" && tab.type !== "preview") return false;
  batch(store, (get, set) => {
    const draft = get(agentDraftsAtom).get(sessionId);
    set(currentAgentSessionIdAtom, sessionId);
    set(agentDraftsAtom, (drafts) => setMapKey(drafts, sessionId, draft ? `${draft}\n${text}` : text));
    set(agentDraftHtmlAtom, (drafts) => removeMapKey(drafts, sessionId));
    set(agentDraftRevisionAtom, (revisions) => bumpMapKey(revisions, sessionId));
  });
  return true;
}
