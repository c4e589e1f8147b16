// Keeps an edited block's original text except for the edited part.
import type { Node } from "@tiptap/pm/model";
import { carryOver } from "./carry-over.ts";
import { createDocument, readSource, type SourceBlock, type SourceText } from "./source-text.ts";

/** For each changed block of the source, the function that applies edits to its text. */
const changers = new WeakMap<SourceBlock, ReturnType<typeof carryOver>>();

/** Comparing longer blocks word by word would delay typing. */
const MAX_COMPARED_LENGTH = 50_000;

/** Writes the block that stands in place of `replaced`. Its text is written anew if keeping it would change its meaning. */
export function keepUnchanged(
  block: Node,
  replaced: SourceBlock | undefined,
  write: (block: Node) => string,
  references: SourceText["references"],
): string {
  const whole = write(block);
  const [before] = replaced?.nodes ?? [];
  if (!before) return whole;
  if (whole.length > MAX_COMPARED_LENGTH) return keepLineEnds(whole, replaced!, write, references) ?? whole;
  if (!changers.has(replaced!)) changers.set(replaced!, carryOver(replaced!.text, write(before)));
  const texts = changers.get(replaced!)!(whole);
  if (texts[0] === whole) return whole;
  const read = (markdown: string) => readSource(block.type.schema, markdown, references).doc;
  // Not all that a text says can be written anew, for instance how the scratch pad's columns are aligned.
  const edited = createDocument(block.type.schema, [block]);
  const isParagraph = block.type.name === "paragraph";
  let rewritten: Node | undefined;
  // What is typed at a line's end may decide whether that is shown.
  const isLike = (doc: Node, other: Node) =>
    doc.eq(other) || (isParagraph && withoutLineEnds(doc) === withoutLineEnds(other));
  const isMeant = (doc: Node) => {
    if (isLike(doc, edited)) return true;
    rewritten ??= read(whole);
    return isLike(doc, rewritten);
  };
  return texts.find((text) => isMeant(read(text))) ?? whole;
}

/** What a paragraph says, whatever its blanks and line ends. */
function withoutLineEnds(doc: Node): string {
  let said = "";
  let marks = "";
  doc.descendants((node) => {
    if ((node.attrs["data-line-end"] ?? null) !== null) return;
    const own = JSON.stringify(node.marks);
    if (own !== marks || !node.isText) said += `${own}${node.type.name}${JSON.stringify(node.attrs)}`;
    marks = node.isText ? own : "";
    said += node.marks.some(({ type }) => type.spec.code) ? node.text : (node.text ?? "").replaceAll(" ", "");
  });
  return said;
}

/** For each long paragraph of the source, how it would be written anew if that only changes its blanks and line ends. */
const rewritten = new WeakMap<SourceBlock, string | undefined>();

const signsOf = (text: string) => text.replace(/[ \n]+/g, "");

function keepLineEnds(
  after: string,
  replaced: SourceBlock,
  write: (block: Node) => string,
  references: SourceText["references"],
): string | undefined {
  const { text, nodes } = replaced;
  const [{ type }] = nodes as [Node];
  if (type.name !== "paragraph") return undefined;
  if (!rewritten.has(replaced)) {
    const anew = write(nodes[0]!);
    rewritten.set(replaced, signsOf(anew) === signsOf(text) ? anew : undefined);
  }
  const before = rewritten.get(replaced);
  if (before === undefined) return undefined;
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  const [start, end] = [findSame(before, head, text), findSame(before, before.length - tail, text)];
  const edit = after.slice(head, after.length - tail);
  const kept = text.slice(0, start) + edit + text.slice(end);
  // At the beginning of a line, a sign may have a meaning that it doesn't have within one.
  const above = kept.lastIndexOf("\n", kept.lastIndexOf("\n", start - 1) - 1);
  const below = kept.indexOf("\n", kept.indexOf("\n", start + edit.length) + 1);
  const around = kept.slice(above + 1, below < 0 ? undefined : below);
  const read = readSource(type.schema, around, references).doc;
  return read.childCount === 1 && read.firstChild!.type === type ? kept : undefined;
}

/** Returns the same place in a text with the same signs, but with other blanks and line ends. */
function findSame(text: string, place: number, other: string): number {
  let there = 0;
  for (let at = 0; at < place; at++) {
    if (isBlank(text, at)) continue;
    while (isBlank(other, there)) there++;
    there++;
  }
  while (place > 0 && isBlank(text, place - 1) && isBlank(other, there)) there++;
  return there;
}

const isBlank = (text: string, place: number) => text[place] === " " || text[place] === "\n";
