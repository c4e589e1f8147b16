// The whole text of a Word document: a line for each paragraph and each row of a table, with a tab between its cells.
import { type Element, isElement } from "../xml.ts";
import { openDocument } from "./document.ts";
import { createReader } from "./reader.ts";

export function wordText(bytes: Uint8Array): string {
  const document = openDocument(bytes, "read");
  const reader = createReader(document);
  const show = (block: Element) => {
    if (isElement(block, "w:tbl"))
      return reader
        .table(block)
        .filter((cells) => cells.length > 0)
        .map((cells) => cells.join("\t"))
        .join("\n");
    const { number, text } = reader.paragraph(block);
    return [number, text].filter(Boolean).join(" ");
  };
  const texts = document.blocks.map(show).filter(Boolean);
  return [...texts, reader.sideTexts().join("\n")].filter(Boolean).join("\n\n");
}
