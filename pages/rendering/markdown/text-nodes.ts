// Plugins that replace parts of the plain text in a Markdown tree. Code doesn't change.
import type { Link, Nodes, Paragraph, Parents, PhrasingContent, Root, Text } from "mdast";

/** Returns the nodes that replace a text node, or null to keep it. */
export type SplitText = (node: Text) => PhrasingContent[] | null;

/** The texts of links are replaced too. */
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

/** Keeps single newlines, which Markdown would ignore. People and models mean them, writers of files often don't. */
export function remarkSoftBreaks() {
  return (tree: Root) => replaceTexts(tree, ({ value }) => (value.includes("\n") ? withBreaks(value) : null));
}

/** The plugins for texts of models. */
export const KEEP_LINES = [remarkSoftBreaks];

const withBreaks = (text: string) =>
  text
    .split("\n")
    .flatMap((piece, index): PhrasingContent[] => [
      ...(index > 0 ? [{ type: "break" } as const] : []),
      ...(piece ? [textNode(piece)] : []),
    ]);

/** In these nodes, raw HTML is part of the text. */
const LINES_OF_TEXT = ["paragraph", "heading", "tableCell"];

const isLineBreak = (node: Nodes) => node.type === "html" && /^<br\s*\/?>$/i.test(node.value);

/**
 * Shows raw HTML as text. A block of HTML gets its own paragraph, to separate it from other text. `<br>` still breaks
 * lines, because it is the only way to do so in a table cell.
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
