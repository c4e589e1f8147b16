// Prevents a dialog with unsaved text from being closed by accident: a click outside of it and Escape have no effect,
// and it can only be closed with its buttons. During text composition, and in a field with `data-own-escape`, Escape
// never closes the dialog.
import { createContext, useContext, useEffect, useState } from "react";

/** The forms with unsaved text in the surrounding dialog. */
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

/** For the dialog itself. Returns the context value for its content, and the handlers for attempts to close it. */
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
