// The functions with which other components can change the composer's text, select a part of it, or open its command
// menu.
import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import {
  encodeAgentHistoryQuoteToken,
  formatAgentHistoryQuoteLabel,
  type QuotedSelection,
} from "../../../rules/selection-quotes.ts";
import { specialistChipId } from "../menu/command-items.ts";
import { openCommandMenu } from "../menu/command-suggestion.ts";
import { MENTION, type MentionAttributes } from "./mention-node.tsx";

export interface FileToMention {
  path: string;
  name: string;
  isDirectory?: boolean;
}

export interface RichTextInputHandle {
  focus(): void;
  /** Selects an occurrence of the text, starting from 0. */
  selectText(text: string, occurrence?: number): void;
  insertFileMentions(files: FileToMention[]): void;
  /** Returns false if the quote's position in the conversation isn't known. */
  insertAgentHistoryQuoteMention(quote: QuotedSelection): boolean;
  /** Replaces a specialist that is already mentioned. */
  insertSpecialistMention(agentId: string, name: string): void;
  openCommandMenu(): void;
}

const QUOTE_TOKEN_START = "&quote:";

export function createInputHandle(editor: Editor): RichTextInputHandle {
  return {
    focus: () => void editor.commands.focus(),
    selectText(text, occurrence = 0) {
      const range = findText(editor.state.doc, text, occurrence);
      if (range) editor.chain().focus().setTextSelection(range).scrollIntoView().run();
    },
    insertFileMentions(files) {
      if (files.length === 0) return;
      const chips = files.map(({ path, name, isDirectory = false }) => ({
        id: path,
        label: name,
        mentionSuggestionChar: "@",
        isDirectory,
      }));
      editor.chain().focus().insertContent(chips.flatMap(chipAndBlank)).run();
    },
    insertAgentHistoryQuoteMention(quote) {
      const token = encodeAgentHistoryQuoteToken(quote);
      if (!token) return false;
      const { messageId, selectionStart = "", selectionEnd = "" } = quote;
      const chip = {
        id: `${messageId}:${selectionStart}:${selectionEnd}`,
        label: formatAgentHistoryQuoteLabel(quote),
        mentionSuggestionChar: "&",
        agentHistoryQuote: token.slice(QUOTE_TOKEN_START.length),
      };
      return editor.chain().focus().insertContent(chipAndBlank(chip)).run();
    },
    insertSpecialistMention(agentId, name) {
      if (!editor.isEditable) return;
      const chip = {
        id: specialistChipId(agentId, name),
        label: name,
        mentionSuggestionChar: "&",
        referenceType: "agent" as const,
        commandMenuMention: true,
      };
      editor.chain().focus().insertContent(chipAndBlank(chip)).run();
    },
    openCommandMenu: () => editor.isEditable && openCommandMenu(editor),
  };
}

export function chipAndBlank(chip: MentionAttributes) {
  return [
    { type: MENTION, attrs: chip },
    { type: "text", text: " " },
  ];
}

/** Searches the whole text, across chips and paragraphs. */
function findText(doc: Node, text: string, occurrence: number): { from: number; to: number } | undefined {
  let all = "";
  const positions: number[] = [];
  doc.descendants((node, position) => {
    for (let index = 0; index < (node.text?.length ?? 0); index++) positions.push(position + index);
    all += node.text ?? "";
  });
  let start = -1;
  for (let count = 0; text && count <= occurrence; count++) {
    start = all.indexOf(text, start + 1);
    if (start < 0) return undefined;
  }
  return text ? { from: positions[start]!, to: positions[start + text.length - 1]! + 1 } : undefined;
}
