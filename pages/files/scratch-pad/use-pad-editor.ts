import type { Editor } from "@tiptap/core";
import { useStore } from "jotai";
import { type RefObject, useEffectEvent, useLayoutEffect, useState } from "react";
import { useDictatedText } from "../../conversation/composer/dictated-text.ts";
import {
  createDocumentEditor,
  DOCUMENT_ATTRIBUTES,
  parseEditorHtml,
} from "../../rendering/editor/document-extensions.ts";
import { readInto, sourceOf } from "../../rendering/editor/source-text.ts";
import { scratchPadContentAtom, scratchPadEditAtom, scratchPadSourceAtom } from "../../state/scratch-pad.ts";
import { copyAsMarkdown, insertText, pasteIntoPad } from "./pad-clipboard.ts";
import { createPadExtensions, toEdit } from "./pad-document.ts";

/** Keeps the cursor's line above the microphone button at the bottom. */
const WRITING_ROOM = { top: 5, right: 0, bottom: 56, left: 0 };

/** Creates the editor of a mounted pad when the file has been read. */
export function usePadEditor(page: RefObject<HTMLElement | null>, isLoaded: boolean): Editor | null {
  const store = useStore();
  const [editor, setEditor] = useState<Editor | null>(null);
  const takeDictation = useEffectEvent(
    useDictatedText(editor !== null, (text) => {
      insertText(editor!, text);
      editor!.view.focus();
    }),
  );

  useLayoutEffect(() => {
    if (!isLoaded) return;
    const read = (editor: Editor) => {
      const [stored, written] = [readInto(editor, store.get(scratchPadSourceAtom)), store.get(scratchPadContentAtom)];
      return written === null ? stored : parseEditorHtml(editor.schema, written);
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
      onUpdate: () => store.set(scratchPadEditAtom, toEdit(created.state.doc, sourceOf(created))),
    });
    setEditor(created);
    // Focuses the pad if nothing else has the focus, for example after closing a session with the keyboard.
    if (document.activeElement === document.body) created.view.focus();
    return () => {
      const edit = store.get(scratchPadEditAtom);
      if (edit) store.set(scratchPadContentAtom, edit.toHtml());
      created.destroy();
    };
  }, [store, page, isLoaded]);
  return editor;
}
