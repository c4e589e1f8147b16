// Handles Enter, Backspace and shortcuts for formatting in the composer.
import type { Editor } from "@tiptap/core";
import { isMacPlatform } from "../../../rules/platform.ts";
import { isCommandMenuOpen } from "../menu/command-suggestion.ts";

const LIST_ITEM = "listItem";

interface KeyRules {
  sendWithCmdEnter: boolean;
  isFormatted: boolean;
  onSubmit(): void;
  onEscape?(): void;
}

/** Returns true if the key was handled. Otherwise the command menu and the editor get it. */
export function handleComposerKey(editor: Editor, event: KeyboardEvent, rules: KeyRules): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
  if (rules.isFormatted && isMacPlatform() && ctrlKey && !metaKey && !altKey && !shiftKey) {
    if (key.toLowerCase() === "b") return editor.commands.toggleBold();
    if (key.toLowerCase() === "s") return editor.commands.toggleStrike();
  }
  if (key === "Backspace") return isInEmptyListItem(editor) && editor.commands.liftListItem(LIST_ITEM);
  if (key === "Escape" && rules.onEscape && !belongsElsewhere(editor, event)) {
    rules.onEscape();
    return true;
  }
  if (key !== "Enter" || belongsElsewhere(editor, event)) return false;

  const isSendKey = rules.sendWithCmdEnter ? ctrlKey || metaKey : !shiftKey && !ctrlKey && !metaKey;
  if (isSendKey) rules.onSubmit();
  else if (isInEmptyListItem(editor)) editor.commands.liftListItem(LIST_ITEM);
  else if (editor.isActive(LIST_ITEM)) editor.commands.splitListItem(LIST_ITEM);
  else if (shiftKey) editor.commands.setHardBreak();
  else editor.commands.splitBlock();
  return true;
}

/** Returns true if the key is for an input method, a code block or the command menu. */
function belongsElsewhere(editor: Editor, event: KeyboardEvent): boolean {
  const { view, state } = editor;
  return (
    event.isComposing ||
    view.composing ||
    Boolean(state.selection.$from.parent.type.spec.code) ||
    isCommandMenuOpen(editor)
  );
}

function isInEmptyListItem(editor: Editor): boolean {
  const { $from, empty } = editor.state.selection;
  return (
    empty &&
    $from.parent.content.size === 0 &&
    $from.node(-1)?.type.name === LIST_ITEM &&
    $from.node(-1).childCount === 1
  );
}
