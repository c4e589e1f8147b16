import type { Node } from "@tiptap/pm/model";

const LINE_LENGTH = 50;

/** Estimates the number of lines without measuring the layout. */
export function estimateInputLines(doc: Node): number {
  let lines = 0;
  doc.descendants((node) => {
    if (node.type.name === "paragraph") lines += Math.max(1, Math.ceil(node.textContent.length / LINE_LENGTH));
    else if (node.type.name === "codeBlock") lines += node.textContent.split("\n").length;
    else if (node.type.name === "listItem") lines += 1;
  });
  return lines;
}
