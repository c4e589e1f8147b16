// The cards that wait for the person react to keys even without the focus. So they have to decide which keys are for
// them: a "1" that is typed into a text field, or Enter on another button, must never approve a plan.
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

/** Determines which card gets the keys if there are several. */
export const cardWithKeysAtomFamily = sessionFamily((sessionId) =>
  atom((get): CardKind | null => {
    if (get(pendingAskUserRequestsAtom).has(sessionId)) return "question";
    if (get(pendingPermissionRequestsAtom).has(sessionId)) return "permission";
    return get(pendingPlanApprovalsAtom).has(sessionId) ? "plan" : null;
  }),
);

const TEXT_FIELD = "input, textarea, select, [contenteditable=true]";
const OVERLAY = "dialog, [role=menu], [role=listbox], [role=dialog], [role=alertdialog]";
const CONTROL = "button, a[href], summary, [role=button], [role=switch], [role=tab], [role=slider]";

/** For a button that only reacts to Space. Enter is handled by the card. */
export const LEAVES_ENTER = { "data-leaves-enter": true };

function isKeyForCard(event: KeyboardEvent): boolean {
  const { key } = event;
  // The file dialog has a shadow root. The event's own target would only be the element that contains it.
  const [target] = event.composedPath();
  if (event.defaultPrevented || event.isComposing) return false;
  if (event.repeat && !key.startsWith("Arrow")) return false;
  if (/^\d$/.test(key) && (event.ctrlKey || event.metaKey || event.altKey)) return false;
  // If no element has the focus, the person may have used the chat beside the session, and its focused element may have
  // been removed.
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

/** Whether a text field, such as the composer, has the focus and gets the keys. */
export function useIsTextFocused(): boolean {
  return useSyncExternalStore(onFocusChange, () => document.activeElement?.matches(TEXT_FIELD) ?? false);
}

/**
 * A person may still be typing when the card replaces the composer. The card ignores all keys until it was shown for
 * this long, and as long after the last letter.
 */
const TYPING_PAUSE_MS = 2000;
/** Not a digit: like Enter, that may already be an answer, which must count when it is repeated. */
const LETTER = /^\D$/u;

/** Returns true if the card has handled the key. */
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
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again for the next request
  useEffect(() => {
    if (!hasKeys) return;
    let isWriting = kind !== "permission" && store.get(agentDraftAtomFamily(sessionId)) !== "";
    let lastLetterAt = performance.now();
    let lastChoiceAt = lastLetterAt;
    const onKeyDown = (event: KeyboardEvent) => {
      const isEnter = event.key === "Enter";
      // Right after a choice that was ignored, Enter would send another one.
      isWriting &&= event.timeStamp - (isEnter ? lastChoiceAt : lastLetterAt) < TYPING_PAUSE_MS;
      if (!isEnter) lastChoiceAt = event.timeStamp;
      if (LETTER.test(event.key)) lastLetterAt = event.timeStamp;
      if (!isWriting && isKeyForCard(event) && answer(event.key)) event.preventDefault();
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [store, sessionId, kind, hasKeys, requestId]);
  return hasKeys;
}
