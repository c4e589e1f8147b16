// Plugins that replace pieces of plain text in a Markdown tree. Code keeps its text.
import type { Link, Nodes, Paragraph, Parents, PhrasingContent, Root, Text } from "mdast";

/** What stands in place of a text node; null leaves it alone. */
export type SplitText = (node: Text) => PhrasingContent[] | null;

/** Link texts are visited like any other text. */
export function replaceTexts(tree: Root, split: SplitText): void {
  const visit = (node: Nodes) => {
    if ("children" in node) visitChildren(node);
  };
  const visitChildren = (parent: Parents) => {
    const children: Nodes[] = [];
    for (const child of parent.children) {
      const pieces = child.type === "text" ? split(child) : null;
      if (!pieces) visit(child);
      children.push(...(pieces ?? [child]));
    }
    parent.children = children as typeof parent.children;
  };
  visit(tree);
}

export const textNode = (value: string): Text => ({ type: "text", value });

export const linkNode = (url: string, text: string): Link => ({ type: "link", url, children: [textNode(text)] });

/** A single newline in what a person wrote is meant as one. */
export function remarkSoftBreaks() {
  return (tree: Root) => replaceTexts(tree, ({ value }) => (value.includes("\n") ? withBreaks(value) : null));
}

const withBreaks = (text: string) =>
  text
    .split("\n")
    .flatMap((piece, index): PhrasingContent[] => [
      ...(index > 0 ? [{ type: "break" } as const] : []),
      ...(piece ? [textNode(piece)] : []),
    ]);

/** In these, raw HTML is a part of the text. */
const LINES_OF_TEXT = ["paragraph", "heading", "tableCell"];

const isLineBreak = (node: Nodes) => node.type === "html" && /^<br\s*\/?>$/i.test(node.value);

/**
 * Raw HTML is shown as it was written. A block of it gets a paragraph, or it would stick to the text around it. A
 * table's cell has no other way to break its line.
 */
export function remarkHtmlParagraphs() {
  const breakLines = (parent: Parents) => {
    parent.children = parent.children.map((child) => {
      if ("children" in child) breakLines(child);
      return isLineBreak(child) ? { type: "break" } : child;
    }) as typeof parent.children;
  };
  const visit = (parent: Parents) => {
    parent.children = parent.children.map((child) => {
      if (child.type === "tableCell") breakLines(child);
      if (child.type === "html") return { type: "paragraph", children: withBreaks(child.value) } satisfies Paragraph;
      if ("children" in child && !LINES_OF_TEXT.includes(child.type)) visit(child);
      return child;
    }) as typeof parent.children;
  };
  return visit;
}
