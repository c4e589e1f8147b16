// The cards with questions from the agent, shown between the messages and the composer.
import { useAtomValue } from "jotai";
import { useEffect, useRef } from "react";
import { takeFocusSoon } from "../ui/focus-return.ts";
import { getComposerInput, returnFocusToComposer } from "./composer/composer-input.ts";
import { AskUserBanner } from "./requests/ask-user-banner.tsx";
import { cardWithKeysAtomFamily } from "./requests/card-keys.ts";
import { PermissionBanner } from "./requests/permission-banner.tsx";
import { PlanApprovalCard } from "./requests/plan-approval-card.tsx";
import { CARD_WITH_KEYS } from "./requests/request-card.tsx";

export function WaitingCards({ sessionId }: { sessionId: string }) {
  const isWaiting = useAtomValue(cardWithKeysAtomFamily(sessionId)) !== null;
  useEffect(() => {
    if (!isWaiting) return;
    return () => returnFocusToComposer();
  }, [isWaiting]);
  const cards = useRef<HTMLDivElement>(null);
  // When a session is opened, its composer takes the focus, or the card that is shown in its place.
  useEffect(
    () =>
      takeFocusSoon(() => {
        const card = cards.current?.querySelector<HTMLElement>(CARD_WITH_KEYS);
        if (!getComposerInput(sessionId)) card?.focus({ preventScroll: true });
      }),
    [sessionId],
  );
  if (!isWaiting) return null;
  return (
    <div ref={cards} className="flex min-h-0 flex-col gap-3 px-6 pb-3 last:pb-corner">
      <PermissionBanner sessionId={sessionId} />
      <AskUserBanner sessionId={sessionId} />
      <PlanApprovalCard sessionId={sessionId} />
    </div>
  );
}
