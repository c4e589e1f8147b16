// What is copied from a document for programs that only take plain text, such as chats: the same lines as on the screen.
import type { Node, Slice } from "@tiptap/pm/model";

export const toPlainText = ({ content }: Slice): string => joinLines(content.content, "\n\n");

function joinLines(nodes: readonly Node[], separator: string): string {
  return nodes.map(writeBlock).filter(Boolean).join(separator);
}

function writeBlock(node: Node): string {
  if (node.isTextblock) return node.textBetween(0, node.content.size, null, writeLeaf);
  if (node.isLeaf) return writeLeaf(node);
  // A spreadsheet reads this as a row.
  if (node.type.name === "tableRow") return node.children.map((cell) => joinLines(cell.children, " ")).join("\t");
  return joinLines(node.children, "\n");
}

function writeLeaf({ type, attrs }: Node): string {
  if (type.name === "hardBreak") return "\n";
  return attrs.latex ? `$${attrs.latex}$` : "";
}
