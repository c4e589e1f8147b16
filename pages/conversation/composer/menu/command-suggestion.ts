// Opens the command menu when "/" is typed at the start of a word or directly after Chinese text, but not inside an
// English word, a path or an address.
import { type Editor, Extension, InputRule, type Range } from "@tiptap/core";
import { PluginKey } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { exitSuggestion, type SuggestionOptions } from "@tiptap/suggestion";

/** The "/" and the text after it, while the menu is open. */
export interface CommandQuery {
  query: string;
  range: Range;
  getCaretRect(): DOMRect | null;
}

export interface CommandMenuListener {
  onChange(query: CommandQuery | null): void;
  /** Returns true if the menu has handled the key. */
  onKeyDown(event: KeyboardEvent): boolean;
}

const PLUGIN = new PluginKey("command-menu");
const QUERY_CLASS = "command-query";

/** How many characters before the "/" are checked. */
const CONTEXT_LENGTH = 512;
const WORD_END = /[\s,.;!?，。！？；、]/;

export function isCommandTrigger(textBefore: string, typed: string): boolean {
  const word = (textBefore + typed).split(WORD_END).at(-1)!;
  const beforeSlash = word.slice(0, Math.max(0, word.lastIndexOf("/")));
  return /^\/[^/\s]*$/.test(typed) && word.includes("/") && !/[\x00-\x7f]/.test(beforeSlash);
}

export function createCommandSuggestion({
  onChange,
  onKeyDown,
}: CommandMenuListener): Omit<SuggestionOptions, "editor"> {
  const show = ({
    query,
    range,
    clientRect,
  }: {
    query: string;
    range: Range;
    clientRect?: (() => DOMRect | null) | null;
  }) => onChange({ query, range, getCaretRect: () => clientRect?.() ?? null });
  return {
    char: "/",
    allowedPrefixes: null,
    pluginKey: PLUGIN,
    decorationClass: QUERY_CLASS,
    allow: ({ state: { doc, schema }, range: { from, to } }) => {
      const before = doc.textBetween(Math.max(0, from - CONTEXT_LENGTH), from, "\n", "\n");
      const canHoldChips = doc.resolve(from).parent.type.contentMatch.matchType(schema.nodes.mention!);
      return canHoldChips !== null && isCommandTrigger(before, doc.textBetween(from, to));
    },
    render: () => ({
      onStart: show,
      onUpdate: show,
      onExit: ({ editor }) => {
        insertedMarks.delete(editor.view);
        onChange(null);
      },
      onKeyDown({ view, event, range }) {
        const inserted = insertedMarks.get(view);
        const isUntouched = inserted?.to === range.to && range.to === range.from + 1;
        if (event.key === "Escape" && isUntouched) view.dispatch(view.state.tr.delete(inserted.from, inserted.to));
        return onKeyDown(event);
      },
    }),
  };
}

/**
 * With a Chinese input method, the "/" key types one of these characters. They open the menu only if the field is
 * otherwise empty.
 */
export const chineseCommandSign = Extension.create({
  name: "chineseCommandSign",
  addInputRules: () => [
    new InputRule({
      find: /^[、／]$/,
      handler({ state: { doc, tr }, range: { from, to } }) {
        // The input method may have inserted the character already.
        if (doc.childCount === 1 && doc.textContent.length === to - from) tr.insertText("/", from, to);
      },
    }),
  ],
});

/**
 * The range of a "/" that was inserted by the menu's button, including the blank before it. It is removed when the menu
 * closes.
 */
const insertedMarks = new WeakMap<EditorView, Range>();

export function openCommandMenu(editor: Editor): void {
  const { $from, from } = editor.state.selection;
  const before = $from.parent.textBetween(Math.max(0, $from.parentOffset - 1), $from.parentOffset, "", "\uFFFC");
  const mark = /\S/.test(before) ? " /" : "/";
  insertedMarks.set(editor.view, { from, to: from + mark.length });
  editor.chain().focus().insertContent(mark).run();
}

export function isCommandMenuOpen({ state }: Editor): boolean {
  return PLUGIN.getState(state)?.active === true;
}

/** The menu stays closed until the next "/" is typed. */
export function closeCommandMenu({ view }: Editor): void {
  exitSuggestion(view, PLUGIN);
}
