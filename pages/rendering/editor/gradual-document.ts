// Lets a long document that is only read appear immediately: its beginning comes first, and the rest when the page has
// time.
import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { createDocument, readPartsInto } from "./source-text.ts";

/** In characters. The first part is more than a window shows, and each one is read and drawn in well below 0.1 s. */
const PART = 15_000;
const LONGEST_WAIT_MS = 50;

interface Growth {
  parts: Iterator<readonly Node[]>;
  /** What the editor has shown so far. */
  doc: Node;
  stop(): void;
}

const growing = new WeakMap<Editor, Growth>();

/** Returns the beginning of the document. The rest is added by `growDocument`. */
export function beginDocument(editor: Editor, markdown: string): Node {
  const parts = readPartsInto(editor, markdown, PART);
  const doc = createDocument(editor.schema, parts.next().value ?? []);
  growing.set(editor, { parts, doc, stop() {} });
  return doc;
}

/** Returns a function that stops it. */
export function growDocument(editor: Editor): () => void {
  const growth = growing.get(editor);
  if (!growth) return () => {};
  const listening = new AbortController();
  const { signal } = listening;
  let coming = 0;
  const goOn = () => {
    coming = requestIdleCallback(() => addPart(editor) && goOn(), { timeout: LONGEST_WAIT_MS });
  };
  growth.stop = () => {
    cancelIdleCallback(coming);
    listening.abort();
    growing.delete(editor);
  };
  // These may concern the whole document: links to its headings, printing, searching and selecting all.
  const complete = () => completeDocument(editor);
  editor.view.dom.addEventListener("click", complete, { signal, capture: true });
  window.addEventListener("beforeprint", complete, { signal });
  window.addEventListener("keydown", ({ ctrlKey, metaKey }) => (ctrlKey || metaKey) && complete(), {
    signal,
    capture: true,
  });
  goOn();
  return growth.stop;
}

/** Adds all that is missing. */
export function completeDocument(editor: Editor): void {
  while (addPart(editor));
}

/** Returns whether there may be more. */
function addPart(editor: Editor): boolean {
  const growth = growing.get(editor);
  if (!growth) return false;
  const { state, view } = editor;
  // The host may have replaced the text.
  const nodes = state.doc === growth.doc ? growth.parts.next().value : undefined;
  if (!nodes) {
    growth.stop();
    return false;
  }
  view.dispatch(state.tr.insert(state.doc.content.size, nodes).setMeta("addToHistory", false));
  growth.doc = editor.state.doc;
  return true;
}
