// Code that was copied in a code editor becomes a code block. In its HTML, each line is an element of its own, and as
// paragraphs the lines would lose their indents.
import { Extension } from "@tiptap/core";
import { Plugin, Selection } from "@tiptap/pm/state";

/** Returns an empty text unless several lines of code were copied, and nothing else. */
export function readPastedCode(clipboard: DataTransfer | null): string {
  // The HTML may have other blanks than the code.
  const text = clipboard?.getData("text/plain").replace(/\r\n?/g, "\n").replace(/\n$/, "") ?? "";
  if (!text.includes("\n")) return "";
  const { body } = new DOMParser().parseFromString(clipboard!.getData("text/html"), "text/html");
  const [code, ...others] = body.querySelectorAll<HTMLElement>(":scope > :not(meta)");
  const isCode =
    code &&
    (code.matches("pre") || code.style.whiteSpace === "pre") &&
    !code.querySelector(":not(div, span, br)") &&
    others.length === 0 &&
    body.textContent.trim() === code.textContent.trim();
  return isCode ? text : "";
}

export const pastedCode = Extension.create({
  name: "pastedCode",
  /** Lower than that of the code block, which reads the language if an editor has named it. */
  priority: 50,
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handlePaste({ state, dispatch }, { clipboardData }) {
          const { schema, selection, tr } = state;
          const code = selection.$from.parent.type.spec.code ? "" : readPastedCode(clipboardData);
          if (!code) return false;
          tr.replaceSelectionWith(schema.nodes.codeBlock!.create(null, schema.text(code)));
          // The cursor stays in the code, also if there is no text after it.
          let end = 0;
          tr.mapping.maps.at(-1)!.forEach((_from, _to, _start, newEnd) => {
            end = newEnd;
          });
          tr.setSelection(Selection.near(tr.doc.resolve(end), -1));
          dispatch(tr.scrollIntoView().setMeta("paste", true).setMeta("uiEvent", "paste"));
          return true;
        },
      },
    }),
  ],
});
