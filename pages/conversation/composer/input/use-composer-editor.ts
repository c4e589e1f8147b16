import { Editor } from "@tiptap/core";
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { type CommandQuery, chineseCommandSign, createCommandSuggestion } from "../menu/command-suggestion.ts";
import type { MenuKeys } from "../menu/menu-keys.ts";
import { createBehaviour, type InputRules } from "./behaviour.ts";
import { type Draft, type DraftLink, linkDraft } from "./draft-link.ts";
import { createExtensions } from "./extensions.ts";
import { createMentionNode } from "./mention-node.tsx";

export interface ComposerEditor {
  editor: Editor;
  draft: DraftLink;
  /** The "/" and the text after it, if the command menu is open. */
  typedCommand: CommandQuery | null;
  /** Handles the keys that are pressed while the menu is open. */
  menuKeys: RefObject<MenuKeys | null>;
}

interface EditorRules extends InputRules, Draft {
  label: string;
  placeholder: string;
}

/**
 * Creates the editor for a text field, and destroys it together with the field. Whether it supports formatting and
 * chips can't be changed later. All other properties are read from `latest`.
 */
export function useComposerEditor(
  latest: RefObject<EditorRules>,
  { isFormatted, hasMentions }: { isFormatted: boolean; hasMentions: boolean },
): ComposerEditor | null {
  const [made, setMade] = useState<Pick<ComposerEditor, "editor" | "draft"> | null>(null);
  const [typedCommand, setTypedCommand] = useState<CommandQuery | null>(null);
  const menuKeys = useRef<MenuKeys>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: support for chips can't be changed later
  useLayoutEffect(() => {
    const suggestion = createCommandSuggestion({
      onChange: setTypedCommand,
      onKeyDown: (event) => menuKeys.current?.(event) ?? false,
    });
    const editor = new Editor({
      extensions: [
        createBehaviour(isFormatted, () => latest.current),
        ...createExtensions(isFormatted, () => latest.current.placeholder),
        ...(hasMentions ? [createMentionNode(suggestion), chineseCommandSign] : []),
      ],
      // Only what is typed becomes formatted, so that pasted text stays the same.
      enablePasteRules: false,
      editorProps: { attributes: { role: "textbox", "aria-multiline": "true", "aria-label": latest.current.label } },
    });
    const draft = linkDraft(editor, isFormatted);
    editor.on("update", () => draft.report(latest.current));
    setMade({ editor, draft });
    return () => {
      draft.reportRest(latest.current);
      editor.destroy();
    };
  }, [isFormatted, latest]);
  return made && { ...made, typedCommand, menuKeys };
}
