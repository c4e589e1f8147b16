// Some model channels don't accept texts with certain words. A draft with such a word isn't sent, and if the core
// refuses a request because of one, its message returns to the composer. In both cases, a notice shows where the words
// are.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { type ContentPolicy, type ContentReview, scanContent } from "@velmora/shared/utils/content-scan.ts";
import { atom, type Getter, type Setter, useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { readMessage } from "../../rules/message-parts.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey, setMapKey, setMember } from "../../state/collections.ts";
import { agentDraftAtomFamily } from "../../state/composer.ts";
import { sessionFamily, sessionMapAtom, sessionSetAtom } from "../../state/session-cells.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { getContentBlocks, getMessageText, isRealUserMessage } from "../messages/message-text.ts";
import { returnToComposer, toComposerContent } from "../sending/composer-content.ts";
import { sessionAtomFamily } from "../session.ts";

export interface ShownReview {
  policy: ContentPolicy;
  review: ContentReview & { requestId?: string };
  /** True if the words are in the draft, false if a request was refused. */
  isOfDraft: boolean;
}

/** The sessions whose draft wasn't sent. The notice disappears when the words are removed from the draft. */
const heldDraftsAtom = sessionSetAtom("view");

export const contentReviewAtomFamily = sessionFamily((sessionId) =>
  atom((get): ShownReview | undefined => {
    const policy = policyOf(get, sessionId);
    if (!policy) return undefined;
    if (get(heldDraftsAtom).has(sessionId)) {
      const review = scanContent(get(agentDraftAtomFamily(sessionId)), policy);
      if (review.total > 0) return { policy, review, isOfDraft: true };
    }
    const refused = findRefusal(get(sessionHistoryAtomFamily(sessionId)).messages);
    return refused && { policy, review: refused, isOfDraft: false };
  }),
);

function policyOf(get: Getter, sessionId: string): ContentPolicy | undefined {
  return get(sessionAtomFamily(sessionId)).channel?.officialCloud?.contentPolicy;
}

/** Returns the review of the last request if it was refused. */
function findRefusal(messages: SDKMessage[]): ShownReview["review"] | undefined {
  const last = messages.findLast((message) => message.type === "user" || message.type === "assistant");
  return last?.type === "assistant" && last._errorCode === "content_review_required" ? last._contentReview : undefined;
}

/** Whether the text contains a word that the channel doesn't accept. If so, the notice is shown. */
export function isHeldBack(cells: { get: Getter; set: Setter }, sessionId: string, text: string): boolean {
  const policy = policyOf(cells.get, sessionId);
  const isHeld = policy !== undefined && scanContent(text, policy).total > 0;
  cells.set(heldDraftsAtom, (ids) => setMember(ids, sessionId, isHeld));
  return isHeld;
}

/** The number of messages in each session when the last one was sent from this page. */
const lastSentAtom = sessionMapAtom<number>();

export function rememberSent({ get, set }: { get: Getter; set: Setter }, sessionId: string): void {
  const messageCount = get(sessionHistoryAtomFamily(sessionId)).messages.length;
  set(lastSentAtom, (all) => setMapKey(all, sessionId, messageCount));
}

/**
 * If the first request for a message was refused, the message returns to the composer, so that the person can change
 * it.
 */
export function useRefusedMessageReturns(sessionId: string): void {
  const store = useStore();
  const { messages } = useAtomValue(sessionHistoryAtomFamily(sessionId));
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new message may be a refusal
  useEffect(() => returnRefusedMessage(store, sessionId), [store, sessionId, messages]);
}

export function returnRefusedMessage(store: Store, sessionId: string): void {
  const { messages } = store.get(sessionHistoryAtomFamily(sessionId));
  const messageCount = store.get(lastSentAtom).get(sessionId);
  if (messageCount === undefined || !findRefusal(messages)) return;
  const since = messages.slice(messageCount);
  const refused = since.findLast(isRealUserMessage);
  batch(store, (get, set) => {
    set(lastSentAtom, (all) => removeMapKey(all, sessionId));
    if (!refused || since.some(hasWork) || get(agentDraftAtomFamily(sessionId)).trim()) return;
    returnToComposer({ get, set }, sessionId, toComposerContent(readMessage(getMessageText(refused)!)));
  });
}

function hasWork(message: SDKMessage): boolean {
  if (message.type !== "assistant" || message.error) return false;
  return getContentBlocks(message).some(
    (block) => block.type === "tool_use" || (block.type === "text" && block.text.trim() !== ""),
  );
}
