// Gives other parts of the conversation access to the text field of a session's composer, for instance to insert a
// quote.
import type { Ref } from "react";
import { FOCUS_INPUT_EVENT } from "../../state/composer-focus.ts";
import { isFocusFree } from "../../ui/focus-return.ts";
import { getActiveConversationTarget } from "../conversation-target.ts";
import type { RichTextInputHandle } from "./input/input-handle.ts";

const inputs = new Map<string, RichTextInputHandle>();

/** Undefined if the session's composer isn't shown. */
export function getComposerInput(sessionId: string): RichTextInputHandle | undefined {
  return inputs.get(sessionId);
}

/** To be called only by the text field itself. */
export function publishComposerInput(sessionId: string): Ref<RichTextInputHandle> {
  return (input) => {
    if (!input) return;
    inputs.set(sessionId, input);
    return () => void inputs.delete(sessionId);
  };
}

/**
 * Called when an element that had the focus was removed. The composer gets the focus, unless another element has it, or
 * text is selected, because the selection would be lost.
 */
export function returnFocusToComposer(event?: Event): void {
  event?.preventDefault();
  const isSelecting = document.getSelection()?.isCollapsed === false;
  if (isFocusFree() && !isSelecting) {
    window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT, { detail: getActiveConversationTarget() }));
  }
}
