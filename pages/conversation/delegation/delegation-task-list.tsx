// The cards of the specialists that a message mentions, shown below it.
import { useAtomValue } from "jotai";
import { lazy, Suspense } from "react";
import { steadyAtom } from "../../state/cells.ts";
import { sameList } from "../../state/collections.ts";
import { sessionFamily } from "../../state/session-cells.ts";
import { delegatedChildrenAtom } from "../../state/sessions.ts";
import { useConversationActions } from "../turns/conversation-actions.ts";

const DelegationTaskCard = lazy(() => import("./delegation-task-card.tsx"));

/**
 * The sessions that were delegated by mentioning a specialist. All user messages subscribe to this cell, so it only
 * changes if one of these sessions does.
 */
const mentionedChildrenAtomFamily = sessionFamily((sessionId) =>
  steadyAtom(
    (get) => (get(delegatedChildrenAtom).get(sessionId) ?? []).filter((child) => child.sourceMentionMessageUuid),
    sameList,
  ),
);

export function DelegationTaskList({ messageUuid }: { messageUuid: string | undefined }) {
  const { sessionId = "", mention } = useConversationActions();
  return useAtomValue(mentionedChildrenAtomFamily(sessionId))
    .filter((child) => child.sourceMentionMessageUuid === messageUuid)
    .map((child) => (
      <Suspense key={child.id}>
        <DelegationTaskCard session={child} onMention={mention} />
      </Suspense>
    ));
}
