// The composer's text as HTML, which shows it again with its chips, and as the text that is sent.

import type { Editor } from "@tiptap/core";
import { DOMSerializer, type Node } from "@tiptap/pm/model";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { htmlToMarkdown } from "../../../rendering/html-to-markdown.ts";

export interface WrittenDraft {
  html: string;
  text: string;
}

/** At each letter, all of it is written anew. So plain text doesn't take the slow way through HTML and back. */
export function writeDraft(editor: Editor, isFormatted: boolean): WrittenDraft {
  if (!isFormatted) return writeParagraphs(editor);
  const html = editor.getHTML();
  return { html, text: htmlToMarkdown(html) };
}

/** Without formats, there is nothing but paragraphs with text, line breaks and chips. */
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

/** What follows a chip would become a part of its token. */
function isJoined(next: Node | null): boolean {
  return next !== null && next.type.name !== "hardBreak" && !/^\s/.test(next.text ?? "");
}
