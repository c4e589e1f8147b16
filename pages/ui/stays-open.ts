// When a dialog stays open. With typed text in it, neither a click beside it nor Escape closes it: its buttons do. An
// input method takes Escape for itself, and so does a field that is marked `data-own-escape`.
import { createContext, useContext, useEffect, useState } from "react";

/** The forms in a dialog that hold typed text. */
export const TypedForms = createContext<Set<object> | undefined>(undefined);

export function useStaysOpen(isTyped: boolean): void {
  const forms = useContext(TypedForms);
  useEffect(() => {
    if (!forms || !isTyped) return;
    const form = {};
    forms.add(form);
    return () => void forms.delete(form);
  }, [forms, isTyped]);
}

/** Used by the dialog itself: what it passes to its content, and how it reacts to attempts to close it. */
export function useClosing() {
  const [forms] = useState(() => new Set<object>());
  return {
    forms,
    handlers: {
      onInteractOutside(event: Event) {
        if (forms.size > 0) event.preventDefault();
      },
      onEscapeKeyDown(event: KeyboardEvent) {
        const isTaken = event.target instanceof Element && event.target.closest("[data-own-escape]");
        if (event.isComposing || isTaken || forms.size > 0) event.preventDefault();
      },
    },
  };
}
