// The text field of the composer that is on the screen, for the rest of the conversation: a quote goes into it, and a
// place in it can be shown.
import type { Ref } from "react";
import { FOCUS_INPUT_EVENT } from "../../state/composer-focus.ts";
import { isFocusFree } from "../../ui/focus-return.ts";
import { getActiveConversationTarget } from "../conversation-target.ts";
import type { RichTextInputHandle } from "./input/input-handle.ts";

const inputs = new Map<string, RichTextInputHandle>();

/** Undefined while the session's composer isn't there. */
export function getComposerInput(sessionId: string): RichTextInputHandle | undefined {
  return inputs.get(sessionId);
}

/** For the text field itself. */
export function publishComposerInput(sessionId: string): Ref<RichTextInputHandle> {
  return (input) => {
    if (!input) return;
    inputs.set(sessionId, input);
    return () => void inputs.delete(sessionId);
  };
}

/**
 * Something that had the focus has gone. The person goes on writing, unless they have gone elsewhere already, or are
 * selecting a text: that would be undone.
 */
export function returnFocusToComposer(event?: Event): void {
  event?.preventDefault();
  const isSelecting = document.getSelection()?.isCollapsed === false;
  if (isFocusFree() && !isSelecting) {
    window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT, { detail: getActiveConversationTarget() }));
  }
}
