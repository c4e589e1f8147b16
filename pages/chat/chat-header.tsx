// The header of a chat: its title, its prompt, and buttons for pinning and layout.
import type { ConversationMeta } from "@velmora/shared/types/chat.ts";
import { Check, Columns2, Pencil, Pin, X } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useRef, useState } from "react";
import { isWindowsPlatform } from "../rules/platform.ts";
import { classNames } from "../ui/class-names.ts";
import { IconButton } from "../ui/icon-button.tsx";
import { TextField } from "../ui/text-field.tsx";
import { useConversationSideBySide } from "./conversation-settings.ts";
import { PromptPicker } from "./prompt-picker.tsx";
import { ToolButton } from "./tool-button.tsx";

export function ChatHeader({ conversation: { id, title, pinned } }: { conversation: ConversationMeta }) {
  const [isSideBySide, setSideBySide] = useConversationSideBySide();
  const [isRenaming, setIsRenaming] = useState(false);
  const endRenaming = async (wanted = title) => {
    if (wanted && wanted !== title) {
      await pageBridge
        .updateConversationTitle(id, wanted)
        .catch((error) => console.error("[ChatHeader] 更新标题失败:", error));
    }
    setIsRenaming(false);
  };
  const togglePin = () =>
    pageBridge.togglePinConversation(id).catch((error) => console.error("[ChatHeader] 置顶失败:", error));
  return (
    <header className="drag-region relative flex h-12 shrink-0 items-center gap-0.5 pr-3 pl-4">
      <span className={classNames("no-drag absolute inset-y-0 right-0 -z-10", isWindowsPlatform() && "w-[126px]")} />
      {isRenaming ? (
        <TitleField title={title} onEnd={(wanted) => void endRenaming(wanted)} />
      ) : (
        <>
          <h3 title={title} className="mr-1 min-w-0 truncate text-ink-soft text-sm">
            {title}
          </h3>
          <IconButton label="编辑标题" icon={Pencil} onClick={() => setIsRenaming(true)} className="[&_svg]:size-3.5" />
        </>
      )}
      <span className="flex-1" />
      <PromptPicker />
      <ToolButton label={pinned ? "取消置顶" : "置顶对话"} icon={Pin} isActive={pinned} onClick={togglePin} />
      <ToolButton
        label={isSideBySide ? "关闭并排模式" : "并排模式"}
        icon={Columns2}
        isActive={isSideBySide}
        onClick={() => setSideBySide(!isSideBySide)}
      />
    </header>
  );
}

const TITLE_LENGTH = 100;

/** `onEnd` is called without a value if the person cancels, or hasn't changed the title. */
function TitleField({ title, onEnd }: { title: string; onEnd(wanted?: string): void }) {
  const [opened] = useState(title);
  const [text, setText] = useState(opened);
  // After Enter and Escape, the field also loses the focus.
  const hasEnded = useRef(false);
  const end = (wanted?: string) => {
    if (!hasEnded.current) onEnd(wanted === opened ? undefined : wanted?.trim());
    hasEnded.current = true;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    end(event.key === "Enter" ? text : undefined);
  };
  const keepFocus = (event: MouseEvent) => event.preventDefault();
  return (
    <>
      <TextField
        aria-label="对话标题"
        autoFocus
        maxLength={TITLE_LENGTH}
        value={text}
        onChange={({ target }) => setText(target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => end(text)}
        className="mr-1 h-8 min-w-0 max-w-96"
      />
      <IconButton label="保存标题" icon={Check} onMouseDown={keepFocus} onClick={() => end(text)} />
      <IconButton label="取消编辑" icon={X} onMouseDown={keepFocus} onClick={() => end()} />
    </>
  );
}
