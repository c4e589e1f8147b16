// The keys for the beginning and the end of a document. Where a table stands there, the browser would go past it, into
// the text on its other side.
import { Extension } from "@tiptap/core";
import { GapCursor } from "@tiptap/pm/gapcursor";
import { Selection } from "@tiptap/pm/state";

export const documentEnds = Extension.create({
  name: "documentEnds",
  addKeyboardShortcuts() {
    const goTo = (isStart: boolean) =>
      this.editor.commands.command(({ tr, dispatch }) => {
        const { doc } = tr;
        const edge = isStart ? doc.firstChild : doc.lastChild;
        // What is written there gets a paragraph of its own.
        const isClosed = edge?.type.spec.isolating && !edge.isTextblock;
        const text = isStart ? Selection.atStart(doc) : Selection.atEnd(doc);
        const place = isClosed ? new GapCursor(doc.resolve(isStart ? 0 : doc.content.size)) : text;
        dispatch?.(tr.setSelection(place).scrollIntoView());
        return true;
      });
    return {
      "Mod-Home": () => goTo(true),
      "Mod-End": () => goTo(false),
      "Cmd-ArrowUp": () => goTo(true),
      "Cmd-ArrowDown": () => goTo(false),
    };
  },
});
