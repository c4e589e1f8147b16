// Converts the composer's content to HTML, from which it can be restored with its chips, and to the message text.

import type { Editor } from "@tiptap/core";
import { DOMSerializer, type Node } from "@tiptap/pm/model";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { htmlToMarkdown } from "../../../rendering/html-to-markdown.ts";

/** Messages are shown as they were typed, and a name such as "a_b.txt" must reach the agent unchanged. */
export const TYPED = { skipMarkdownEscape: true };

export interface WrittenDraft {
  html: string;
  text: string;
}

/** This is called for every typed character, so plain text isn't converted by way of HTML, which is slower. */
export function writeDraft(editor: Editor, isFormatted: boolean): WrittenDraft {
  if (!isFormatted) return writeParagraphs(editor);
  const html = editor.getHTML();
  return { html, text: htmlToMarkdown(html, TYPED) };
}

/** For plain text, which consists only of paragraphs with text, line breaks and chips. */
function writeParagraphs({ state: { doc, schema } }: Editor): WrittenDraft {
  const serializer = DOMSerializer.fromSchema(schema);
  let [html, text] = ["", ""];
  doc.forEach((paragraph) => {
    html += "<p>";
    paragraph.forEach((node, _offset, index) => {
      if (node.isText) {
        html += escapeMarkup(node.text!);
        text += node.text;
      } else if (node.type.name === "hardBreak") {
        html += "<br>";
        text += "\n";
      } else {
        const chip = (serializer.serializeNode(node) as Element).outerHTML;
        html += chip;
        text += htmlToMarkdown(chip) + (isJoined(paragraph.maybeChild(index + 1)) ? " " : "");
      }
    });
    html += "</p>";
    text += "\n\n";
  });
  return { html, text: trimMessage(text) };
}

/** Whether a blank is needed after a chip, because the text after it would become part of its token. */
function isJoined(next: Node | null): boolean {
  return next !== null && next.type.name !== "hardBreak" && !/^\s/.test(next.text ?? "");
}
