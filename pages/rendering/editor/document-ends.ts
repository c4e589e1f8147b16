// The keys that move the cursor to the beginning or end of a document. If there is a table, the browser would move past
// it to the nearest text.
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
        // If a table is at this end, the cursor is put outside it, and typed text gets its own paragraph.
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
