import { type RefObject, useLayoutEffect, useRef } from "react";

/** For a text field that may appear with a text in it: the person writes on where that ends. */
export function useCaretAtEnd(): RefObject<HTMLTextAreaElement | null> {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    const end = field.current?.value.length ?? 0;
    field.current?.setSelectionRange(end, end);
  }, []);
  return field;
}
