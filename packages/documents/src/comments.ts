// How a comment is shown, whatever kind of file it is from, and what it is about.
import { attribute, type Document, type Element, isElement, type Node } from "./xml.ts";

const MOST_WORDS = 40;

/**
 * `words` are those that the comment is about, or with the relation "靠近" only those next to it. Of many, only the first
 * and the last are shown.
 */
export function commentLine(name: string, text: string, author = "", words = "", relation = "关于"): string {
  const about = words.replace(/\s+/g, " ").trim();
  const half = MOST_WORDS / 2;
  const shown = about.length > MOST_WORDS ? `${about.slice(0, half)}……${about.slice(-half)}` : about;
  const who = [author, shown && `${relation}“${shown}”`].filter(Boolean).join("，");
  return `${name}${who && `（${who}）`}：${text}`;
}

/** The elements around what a comment is about, and the attribute by which they belong together. */
const RANGES = [
  { start: "w:commentRangeStart", end: "w:commentRangeEnd", id: "w:id" },
  { start: "office:annotation", end: "office:annotation-end", id: "office:name" },
] as const;
/** Their texts stand elsewhere on the page. */
const ASIDES = ["office:annotation", "text:note", "mc:Fallback"] as const;

/**
 * Returns what each comment of a text document is about, by the comment's id. This may be several paragraphs. Comments
 * on a place between two words are left out.
 */
export function readCommentedWords(document: Document | Element): Map<string, string> {
  const found = new Map<string, string>();
  const open = new Map<string, string>();
  const add = (text: string) => {
    for (const [id, words] of open) open.set(id, words + text);
  };
  const visit = (node: Node) => {
    if (node.nodeType === 3 && isShown(node.parentNode)) add(node.nodeValue ?? "");
    if (!isElement(node)) return;
    for (const { start, end, id } of RANGES) {
      const isStart = isElement(node, start);
      const comment = isStart || isElement(node, end) ? attribute(node, id) : undefined;
      if (!comment) continue;
      if (isStart) open.set(comment, "");
      else if (open.has(comment)) found.set(comment, open.get(comment)!);
      if (!isStart) open.delete(comment);
    }
    if (ASIDES.some((name) => isElement(node, name))) return;
    if (isElement(node, "w:p") || isElement(node, "text:p") || isElement(node, "text:h")) add(" ");
    for (const part of Array.from(node.childNodes)) visit(part);
  };
  visit("documentElement" in document ? document.documentElement! : document);
  return found;
}

/** In Word's files, texts outside of "w:t" are deleted, or orders to Word. */
const isShown = (parent: Node | null) => isElement(parent, "w:t") || (isElement(parent) && parent.prefix === "text");
