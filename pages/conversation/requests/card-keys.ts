// The cards that wait for the person can be answered by keys alone, without the focus. So they must tell which keys are
// theirs: a "1" that is typed into a note, or an Enter that presses some button, must never approve a plan.
import { atom, useAtomValue, useStore } from "jotai";
import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import { agentDraftAtomFamily } from "../../state/composer.ts";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../../state/requests.ts";
import { sessionFamily } from "../../state/session-cells.ts";
import { getActiveConversationTarget } from "../conversation-target.ts";

type CardKind = "question" | "permission" | "plan";

/** Which card gets the keys, if there are several. */
export const cardWithKeysAtomFamily = sessionFamily((sessionId) =>
  atom((get): CardKind | null => {
    if (get(pendingAskUserRequestsAtom).has(sessionId)) return "question";
    if (get(pendingPermissionRequestsAtom).has(sessionId)) return "permission";
    return get(pendingPlanApprovalsAtom).has(sessionId) ? "plan" : null;
  }),
);

const TEXT_FIELD = "input, textarea, select, [contenteditable=true]";
const OVERLAY = "[role=menu], [role=listbox], [role=dialog], [role=alertdialog]";
const CONTROL = "button, a[href], summary, [role=button], [role=switch], [role=tab], [role=slider]";

/** For a button that is pressed by Space only: Enter is left to its card. */
export const LEAVES_ENTER = { "data-leaves-enter": true };

function isKeyForCard(event: KeyboardEvent): boolean {
  const { key, target } = event;
  if (event.defaultPrevented || event.isComposing) return false;
  if (event.repeat && !key.startsWith("Arrow")) return false;
  if (/^\d$/.test(key) && (event.ctrlKey || event.metaKey || event.altKey)) return false;
  // Without a focus, the keys may still be meant for the chat beside the session, whose focused element may have been
  // removed.
  if (target === document.body && getActiveConversationTarget()?.kind === "chat") return false;
  if (!(target instanceof Element)) return true;
  if (target.closest(`${TEXT_FIELD}, ${OVERLAY}`)) return false;
  const pressed = key === "Enter" || key === " " ? target.closest(CONTROL) : null;
  return !pressed || (key === "Enter" && pressed.matches("[data-leaves-enter]"));
}

function onFocusChange(onChange: () => void): () => void {
  const events = ["focusin", "focusout"];
  for (const event of events) document.addEventListener(event, onChange);
  return () => {
    for (const event of events) document.removeEventListener(event, onChange);
  };
}

/** The keys go to a text field, the composer for instance, and not to the card. */
export function useIsTextFocused(): boolean {
  return useSyncExternalStore(onFocusChange, () => document.activeElement?.matches(TEXT_FIELD) ?? false);
}

/** The card ignores keys for this long: someone who was typing when it replaced the composer doesn't stop at once. */
const TYPING_PAUSE_MS = 500;

/** True for a key that the card has used. */
export type CardKeys = (key: string) => boolean;

/** Returns whether this card gets the keys. */
export function useCardKeys(
  sessionId: string,
  kind: CardKind,
  { requestId, isEmbedded }: { requestId: string; isEmbedded: boolean },
  onKey: CardKeys,
): boolean {
  const store = useStore();
  const hasKeys = useAtomValue(cardWithKeysAtomFamily(sessionId)) === kind && !isEmbedded;
  const answer = useEffectEvent(onKey);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the next request begins anew
  useEffect(() => {
    if (!hasKeys) return;
    let isWriting = kind !== "permission" && store.get(agentDraftAtomFamily(sessionId)) !== "";
    let lastKeyAt = performance.now();
    const onKeyDown = (event: KeyboardEvent) => {
      isWriting &&= event.timeStamp - lastKeyAt < TYPING_PAUSE_MS;
      lastKeyAt = event.timeStamp;
      if (!isWriting && isKeyForCard(event) && answer(event.key)) event.preventDefault();
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [store, sessionId, kind, hasKeys, requestId]);
  return hasKeys;
}
