// Where the person writes to the agent: the text, what goes along with it, and how the agent shall work on it.
import { type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import { type FileDragEntry, INSERT_FILE_MENTION_EVENT } from "../../shell/rules/file-drag.ts";
import { FOCUS_INPUT_EVENT } from "../../shell/tabs/composer-focus.ts";
import { ComposerText } from "./composer-text.tsx";
import type { RichTextInputHandle } from "./input/input-handle.ts";

interface ComposerProps {
  sessionId: string;
  /** The buttons at its end, which send or steer the run. */
  runControls: ReactNode;
}

export function Composer({ sessionId, runControls }: ComposerProps) {
  const text = useRef<RichTextInputHandle>(null);
  useWindowEvent(FOCUS_INPUT_EVENT, () => text.current?.focus());
  useWindowEvent(INSERT_FILE_MENTION_EVENT, (event) =>
    text.current?.insertFileMentions((event as CustomEvent<FileDragEntry[]>).detail ?? []),
  );
  return (
    <div data-input-mode="agent" className="px-6 pb-6">
      <div className="relative rounded-xl border border-line bg-raised shadow-xs transition-[border-color] focus-within:border-ink-soft/50">
        <ComposerText ref={text} sessionId={sessionId} />
        <div className="flex items-center justify-end gap-2 px-3 pb-3">{runControls}</div>
      </div>
    </div>
  );
}

function useWindowEvent(name: string, onEvent: (event: Event) => void): void {
  const listener = useEffectEvent(onEvent);
  useEffect(() => {
    window.addEventListener(name, listener);
    return () => window.removeEventListener(name, listener);
  }, [name]);
}
