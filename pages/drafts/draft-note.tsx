import { Button } from "../ui/button.tsx";
import { MessageLine } from "../ui/message-lines.tsx";
import { useStaysOpen } from "../ui/stays-open.ts";
import type { Draft } from "./use-draft.ts";

type AnyDraft = Pick<Draft<unknown>, "isTyped" | "isRestored" | "end">;

/** Stands in each form: it says when the form shows what was typed in an earlier opening, and keeps the dialog around it open. */
export function DraftNote({ draft: { isTyped, isRestored, end } }: { draft: AnyDraft }) {
  // The draft's owner may be what draws the dialog, and so stand outside.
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
