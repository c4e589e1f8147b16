// The cards with questions from the agent, shown between the messages and the composer.
import { useAtomValue } from "jotai";
import { useEffect } from "react";
import { returnFocusToComposer } from "./composer/composer-input.ts";
import { AskUserBanner } from "./requests/ask-user-banner.tsx";
import { cardWithKeysAtomFamily } from "./requests/card-keys.ts";
import { PermissionBanner } from "./requests/permission-banner.tsx";
import { PlanApprovalCard } from "./requests/plan-approval-card.tsx";

export function WaitingCards({ sessionId }: { sessionId: string }) {
  const isWaiting = useAtomValue(cardWithKeysAtomFamily(sessionId)) !== null;
  useEffect(() => {
    if (!isWaiting) return;
    return () => returnFocusToComposer();
  }, [isWaiting]);
  if (!isWaiting) return null;
  return (
    <div className="flex min-h-0 flex-col gap-3 px-6 pb-3 last:pb-corner">
      <PermissionBanner sessionId={sessionId} />
      <AskUserBanner sessionId={sessionId} />
      <PlanApprovalCard sessionId={sessionId} />
    </div>
  );
}
