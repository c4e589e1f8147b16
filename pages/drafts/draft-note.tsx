import { Button } from "../ui/button.tsx";
import { MessageLine } from "../ui/message-lines.tsx";
import { useStaysOpen } from "../ui/stays-open.ts";
import type { Draft } from "./use-draft.ts";

type AnyDraft = Pick<Draft<unknown>, "isTyped" | "isRestored" | "end">;

/**
 * Shown in each form with a draft. It says when the text comes from an earlier opening, and prevents the surrounding
 * dialog from closing by accident.
 */
export function DraftNote({ draft: { isTyped, isRestored, end } }: { draft: AnyDraft }) {
  // The draft may be created outside the dialog, so this has to be called here.
  useStaysOpen(isTyped);
  if (!isRestored) return null;
  const button = (
    <Button variant="ghost" size="sm" className="-my-1 h-7" onClick={end}>
      不要了
    </Button>
  );
  return (
    <MessageLine tone="accent" action={button}>
      这是上次没有保存的内容。
    </MessageLine>
  );
}
