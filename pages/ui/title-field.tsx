import { Check, X } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useRef, useState } from "react";
import { showTitledFailure } from "./failures.ts";
import { IconButton } from "./icon-button.tsx";
import { TextField } from "./text-field.tsx";

interface TitleFieldProps {
  label: string;
  title: string;
  save(wanted: string): Promise<unknown>;
  onEnd(): void;
}

const TITLE_LENGTH = 100;
const keepFocus = (event: MouseEvent) => event.preventDefault();

/**
 * Edits a title in its place. It is saved with Enter or a click elsewhere, and Escape cancels. If it can't be saved, the
 * person can go on editing it.
 */
export function TitleField({ label, title, save, onEnd }: TitleFieldProps) {
  const [opened] = useState(title);
  const [text, setText] = useState(title);
  // After Enter and Escape, the field also loses the focus, which must not save the title again.
  const isOver = useRef(false);
  const end = async (wanted: string) => {
    if (isOver.current) return;
    isOver.current = true;
    // A title that the person hasn't changed isn't saved, because it may have been changed elsewhere since.
    try {
      if (wanted && wanted !== opened) await save(wanted);
      onEnd();
    } catch (error) {
      showTitledFailure("[标题] 没能保存:", error, "标题没能保存", "请稍后再试");
      isOver.current = false;
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // During text composition, Enter only selects a suggestion of the input method.
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    void end(event.key === "Enter" ? text.trim() : "");
  };
  return (
    <>
      <TextField
        aria-label={label}
        autoFocus
        maxLength={TITLE_LENGTH}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => void end(text.trim())}
        className="h-8 min-w-0 max-w-96"
      />
      <IconButton label="保存标题" icon={Check} onMouseDown={keepFocus} onClick={() => void end(text.trim())} />
      <IconButton label="取消编辑" icon={X} onMouseDown={keepFocus} onClick={() => void end("")} />
    </>
  );
}
