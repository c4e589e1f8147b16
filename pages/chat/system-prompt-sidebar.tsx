// The sidebar for editing system prompts. It is placed next to a wide chat, and covers a narrow one.
import type { SystemPrompt } from "@velmora/shared/types/system-prompt.ts";
import { useAtom, useAtomValue, useStore } from "jotai";
import { Plus, Star, Trash2, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useId, useRef, useState, useSyncExternalStore } from "react";
import { uiCopy } from "../rules/ui-copy.ts";
import { classNames } from "../ui/class-names.ts";
import { IconButton } from "../ui/icon-button.tsx";
import { SINGLE_CLICKS } from "../ui/single-clicks.ts";
import { Switch } from "../ui/switch.tsx";
import { TextArea, TextField } from "../ui/text-field.tsx";
import {
  promptSidebarOpenAtom,
  selectedSystemPromptAtom,
  selectedSystemPromptIdAtom,
  systemPromptsAtom,
} from "./cells.ts";
import { createPromptChanges, textOf } from "./prompt-changes.ts";
import { PromptName } from "./prompt-picker.tsx";

const APPENDING = "追加日期时间和用户名";

export function SystemPromptSidebar() {
  const store = useStore();
  const [isOpen, setIsOpen] = useAtom(promptSidebarOpenAtom);
  const { prompts, defaultPromptId, appendDateTimeAndUserName } = useAtomValue(systemPromptsAtom);
  const selected = useAtomValue(selectedSystemPromptAtom);
  const [changes] = useState(() => createPromptChanges(store));
  const sidebar = useRef<HTMLElement>(null);
  // The pressed button is removed. Without the focus in the sidebar, the next keys would go to the session.
  const keepingFocus = (act: (id: string) => void) => (id: string) => {
    sidebar.current?.focus();
    act(id);
  };
  const closeOnEscape = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
    event.preventDefault();
    setIsOpen(false);
  };
  return (
    <div
      className={classNames(
        "absolute inset-y-0 right-0 z-20 max-w-full shrink-0 overflow-clip transition-[width] duration-300 @3xl/chat:static",
        isOpen ? "w-75 border-line border-l bg-page @max-3xl/chat:shadow-menu" : "drag-region w-0 @3xl/chat:w-10",
      )}
    >
      <aside
        ref={sidebar}
        tabIndex={-1}
        aria-label="提示词"
        inert={!isOpen}
        onKeyDown={closeOnEscape}
        className={classNames(
          "flex h-full w-75 flex-col outline-none transition-opacity duration-200",
          !isOpen && "invisible opacity-0",
        )}
      >
        <header className="flex h-12 shrink-0 items-center gap-0.5 pr-3 pl-4">
          <h3 className="flex-1 font-medium text-sm">提示词</h3>
          <IconButton label="新建提示词" icon={Plus} onClick={changes.create} />
          <IconButton label={uiCopy.closeSystemPrompts} icon={X} onClick={() => setIsOpen(false)} />
        </header>
        <ul {...SINGLE_CLICKS} className="max-h-50 shrink-0 overflow-y-auto border-line border-b px-2 pb-2">
          {prompts.map((prompt) => (
            <SystemPromptListItem
              key={prompt.id}
              prompt={prompt}
              isSelected={prompt === selected}
              isDefault={prompt.id === defaultPromptId}
              onSelect={(id) => store.set(selectedSystemPromptIdAtom, id)}
              onDelete={keepingFocus(changes.remove)}
              onSetDefault={keepingFocus(changes.setDefault)}
            />
          ))}
        </ul>
        <div className="flex min-h-0 flex-1 flex-col gap-1.5 p-4">
          {selected && <PromptFields key={selected.id} prompt={selected} changes={changes} />}
        </div>
        <footer className="flex shrink-0 items-center justify-between border-line border-t px-4 pt-3 pb-corner text-sm">
          {APPENDING}
          <Switch label={APPENDING} on={appendDateTimeAndUserName} onChange={changes.setAppending} />
        </footer>
      </aside>
    </div>
  );
}

interface SystemPromptListItemProps {
  prompt: SystemPrompt;
  isSelected: boolean;
  isDefault: boolean;
  onSelect(id: string): void;
  onDelete(id: string): void;
  onSetDefault(id: string): void;
}

function SystemPromptListItem(props: SystemPromptListItemProps) {
  const { prompt, isSelected, isDefault, onSelect, onDelete, onSetDefault } = props;
  return (
    <li className={classNames("group/prompt flex items-center rounded-md hover:bg-hover", isSelected && "bg-hover")}>
      <button
        type="button"
        aria-pressed={isSelected}
        onClick={() => onSelect(prompt.id)}
        className="h-8 min-w-0 flex-1 rounded-md px-2 text-left text-sm"
      >
        <PromptName prompt={prompt} />
      </button>
      <span className="flex opacity-0 focus-within:opacity-100 group-hover/prompt:opacity-100">
        {!isDefault && <IconButton label="设为默认" icon={Star} onClick={() => onSetDefault(prompt.id)} />}
        {!prompt.isBuiltin && (
          <IconButton label={uiCopy.removeSystemPrompt} icon={Trash2} onClick={() => onDelete(prompt.id)} />
        )}
      </span>
    </li>
  );
}

type PromptChanges = ReturnType<typeof createPromptChanges>;

function PromptFields({ prompt, changes }: { prompt: SystemPrompt; changes: PromptChanges }) {
  const fieldId = useId();
  const [text] = useState(() => changes.openText(prompt));
  const { value } = useSyncExternalStore(text.subscribe, text.getState);
  useEffect(() => text.follow(textOf(prompt)), [text, prompt]);
  const { isBuiltin } = prompt;
  return (
    <>
      <label htmlFor={`${fieldId}name`} className="text-ink-soft text-xs">
        名称
      </label>
      <TextField
        id={`${fieldId}name`}
        maxLength={50}
        readOnly={isBuiltin}
        value={value.name}
        onChange={({ target }) => text.type({ ...value, name: target.value })}
        className="shrink-0 read-only:opacity-60"
      />
      <label htmlFor={`${fieldId}content`} className="mt-2 text-ink-soft text-xs">
        内容
      </label>
      <TextArea
        id={`${fieldId}content`}
        placeholder="输入系统提示词内容..."
        readOnly={isBuiltin}
        value={value.content}
        onChange={({ target }) => text.type({ ...value, content: target.value })}
        className="flex-1 resize-none read-only:opacity-60"
      />
    </>
  );
}
