// The command menu, which opens at the caret when "/" is typed. The first page lists commands, the other pages list
// what can be mentioned. The text keeps the focus, so that people can continue typing to search.
import type { Editor } from "@tiptap/core";
import { type Ref, useEffect, useLayoutEffect, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { uiCopy } from "../../../rules/ui-copy.ts";
import { classNames } from "../../../ui/class-names.ts";
import { FLOATING } from "../../../ui/menu-styles.ts";
import { chipAndBlank } from "../input/input-handle.ts";
import { MenuField } from "./chosen-option.ts";
import {
  type CommandAction,
  type CommandMenuPlaces,
  type CommandPage,
  PAGES,
  type RootItem,
  resolveMentionFilePath,
} from "./command-items.ts";
import { CommandMenuPage } from "./command-menu-page.tsx";
import { type CommandQuery, closeCommandMenu } from "./command-suggestion.ts";
import type { MenuKeys } from "./menu-keys.ts";
import { placeAtCaret } from "./place-at-caret.ts";

export interface CommandActions {
  onAttachFile(): void;
  onAttachFolder(): void;
}

interface CommandMenuProps {
  /** Handles the keys that are pressed in the text. */
  ref: Ref<MenuKeys>;
  editor: Editor;
  typed: CommandQuery;
  rootItems: readonly RootItem[];
  places: CommandMenuPlaces;
  actions?: CommandActions;
}

export function CommandMenu({ ref, editor, typed, rootItems, places, actions }: CommandMenuProps) {
  const { query, range } = typed;
  // `base` is the text that was typed before the page was opened. Only the text after it is searched for.
  const [{ page, base }, setPlace] = useState<{ page: CommandPage; base: string }>({ page: "root", base: "" });
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (box.current) placeAtCaret(box.current, typed.getCaretRect());
  });
  useCloseOnBlur(editor);

  const mention = (id: string, label: string) => {
    const chip = {
      id,
      label,
      mentionSuggestionChar: PAGES[page].trigger,
      commandMenuMention: true,
      ...(page === "agents" && { referenceType: "agent" as const }),
    };
    editor.chain().focus().insertContentAt(range, chipAndBlank(chip)).run();
  };
  const choose = (id: string, label: string) => {
    const command = page === "root" && rootItems.find((item) => item.id === id);
    if (!command) {
      mention(id, label);
    } else if (command.opensPage) {
      setPlace({ page: id as CommandPage, base: query });
    } else {
      editor.chain().focus().deleteRange(range).run();
      requestAnimationFrame(() =>
        (id as CommandAction) === "attach-file" ? actions?.onAttachFile() : actions?.onAttachFolder(),
      );
    }
  };
  return createPortal(
    <div
      ref={box}
      role="dialog"
      aria-label={uiCopy.commandMenu}
      onMouseDown={(event) => event.preventDefault()}
      className={classNames(
        FLOATING,
        "fixed z-60 flex w-84 max-w-[calc(100vw-2rem)] animate-appear flex-col overflow-hidden",
      )}
    >
      <MenuField value={editor.view.dom}>
        <CommandMenuPage
          key={page}
          ref={ref}
          page={page}
          rootItems={rootItems}
          query={query.startsWith(base) ? query.slice(base.length) : query}
          places={places}
          onChoose={choose}
          onChooseFile={(file) => mention(resolveMentionFilePath(file, places.workspacePath), file.name)}
          onBack={() => setPlace({ page: "root", base: "" })}
          onNoCommand={(event) => {
            closeCommandMenu(editor);
            return editor.view.someProp("handleKeyDown", (handle) => handle(editor.view, event)) === true;
          }}
        />
      </MenuField>
    </div>,
    document.body,
  );
}

const BLUR_MS = 100;

/**
 * Closes the menu when the editor loses the focus for longer than a moment. It briefly loses it when a window comes to
 * the front.
 */
function useCloseOnBlur(editor: Editor): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const onBlur = () => {
      timer = setTimeout(() => !editor.isDestroyed && !editor.isFocused && closeCommandMenu(editor), BLUR_MS);
    };
    editor.on("blur", onBlur);
    return () => {
      clearTimeout(timer);
      editor.off("blur", onBlur);
    };
  }, [editor]);
}
