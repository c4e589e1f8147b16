import { type RefObject, useLayoutEffect, useRef } from "react";

/** For a text field that may already contain a text. The caret is put at its end. */
export function useCaretAtEnd(): RefObject<HTMLTextAreaElement | null> {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    const end = field.current?.value.length ?? 0;
    field.current?.setSelectionRange(end, end);
  }, []);
  return field;
}
