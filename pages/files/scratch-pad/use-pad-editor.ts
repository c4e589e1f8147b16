import type { Editor } from "@tiptap/core";
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from "react";
import { useDictatedText } from "../../conversation/composer/dictated-text.ts";
import type { AutoSave } from "../../drafts/auto-save.ts";
import {
  createDocumentEditor,
  DOCUMENT_ATTRIBUTES,
  parseEditorHtml,
} from "../../rendering/editor/document-extensions.ts";
import { readInto, sourceOf } from "../../rendering/editor/source-text.ts";
import { copyAsMarkdown, insertText, pasteIntoPad } from "./pad-clipboard.ts";
import { createPadExtensions, showEmptyLines, toEdit } from "./pad-document.ts";
import { type PadText, toPadText } from "./pad-text.ts";

/** Keeps the cursor's line above the microphone button at the bottom. */
const WRITING_ROOM = { top: 5, right: 0, bottom: 56, left: 0 };

/** Creates the editor of a mounted pad when the file has been read. */
export function usePadEditor(page: RefObject<HTMLElement | null>, text: AutoSave<PadText> | null): Editor | null {
  /** What the person hasn't written here. If it changes, there is a new editor for it. */
  const [loaded, setLoaded] = useState(text?.value);
  const [editor, setEditor] = useState<Editor | null>(null);
  const takeDictation = useEffectEvent(
    useDictatedText(editor !== null, (text) => {
      insertText(editor!, text);
      editor!.view.focus();
    }),
  );

  useEffect(() => {
    let shown = text?.value;
    return text?.subscribe(() => {
      if (text.value !== shown && !text.value.edit) setLoaded(text.value);
      shown = text.value;
    });
  }, [text]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a text that was loaded needs a new editor
  useLayoutEffect(() => {
    if (!text) return;
    const { markdown, edit } = text.value;
    const source = edit?.().loaded ?? markdown;
    const read = (editor: Editor) => {
      const stored = showEmptyLines(readInto(editor, source));
      return edit ? parseEditorHtml(editor.schema, edit().toHtml()) : stored;
    };
    const created: Editor = createDocumentEditor(read, {
      element: page.current,
      extensions: createPadExtensions(),
      editorProps: {
        scrollThreshold: WRITING_ROOM,
        scrollMargin: WRITING_ROOM,
        attributes: { ...DOCUMENT_ATTRIBUTES, "aria-label": "草稿", "data-own-keys": "b i u e" },
        handleDOMEvents: { copy: copyAsMarkdown, paste: (_view, event) => pasteIntoPad(created, event) },
      },
      onFocus: () => takeDictation(),
      onUpdate: () => text.type(toPadText({ ...toEdit(created.state.doc, sourceOf(created)), loaded: source })),
    });
    setEditor(created);
    // Focuses the pad if nothing else has the focus, for example after closing a session with the keyboard.
    if (document.activeElement === document.body) created.view.focus();
    return () => created.destroy();
  }, [page, text, loaded]);
  return editor;
}
