// A person changes a word, and all else in the file stays to the letter: its bullets, the breaks of its lines, its
// empty lines. So every block remembers the text that it was read from, and only a block that was changed is written
// anew.
import type { Editor } from "@tiptap/core";
import { Fragment, type Node, DOMParser as NodeParser, type Schema } from "@tiptap/pm/model";
import { type LinkReferences, type MarkdownBlock, readMarkdownBlocks } from "./markdown-to-editor-html.ts";

export interface SourceBlock extends Omit<MarkdownBlock, "html"> {
  /** None for what is not shown, such as the definition of a link. That stays wherever it stands. */
  nodes: readonly Node[];
}

export interface SourceText {
  blocks: readonly SourceBlock[];
  /** What follows the last block. */
  end: string;
  /** The definitions that links of any block may name. */
  references?: LinkReferences;
}

const NEW_TEXT: SourceText = { blocks: [], end: "" };

export const hasContent = (block: Node) => block.type.name !== "paragraph" || block.childCount > 0;
export const isList = (block: Node) => block.type.name.endsWith("List");

/** `known` are the definitions of the text that this one is a part of. */
export function readSource(
  schema: Schema,
  markdown: string,
  known?: LinkReferences,
): { doc: Node; source: SourceText } {
  const { blocks: read, end, references } = readMarkdownBlocks(markdown, { references: { ...known } });
  const html = read.map((block) => `<section>${block.html}</section>`).join("");
  // In a document of its own nothing runs or loads. Blanks stay as they are: in code they count.
  const sections = new DOMParser().parseFromString(html, "text/html").body.children;
  const parser = NodeParser.fromSchema(schema);
  const blocks = read.map(({ html, ...block }, index): SourceBlock => {
    const nodes = html ? parser.parse(sections[index]!, { preserveWhitespace: true }).children : [];
    return { ...block, nodes: nodes.filter(hasContent) };
  });
  const nodes = blocks.flatMap((block) => block.nodes);
  const { topNodeType } = schema;
  const doc = nodes.length > 0 ? topNodeType.create(null, Fragment.fromArray(nodes)) : topNodeType.createAndFill()!;
  return { doc, source: { blocks, end, references } };
}

const sources = new WeakMap<Editor, SourceText>();
export const sourceOf = (editor: Editor) => sources.get(editor);

/** The document that the editor is to show. */
export function readInto(editor: Editor, markdown: string): Node {
  const { doc, source } = readSource(editor.schema, markdown);
  sources.set(editor, source);
  return doc;
}

interface Writing {
  source?: SourceText;
  /** One block, or lists that follow each other: written together, they get different bullets and stay apart. */
  write(blocks: Node[], replaced?: SourceBlock): string;
  keep?(block: SourceBlock): string;
  /** A list gets the bullets of the one that it replaces. So it stays apart from its neighbours, as that did. */
  keepsBullets?: boolean;
}

export function writeWithSource(
  doc: Node,
  { source = NEW_TEXT, write, keep = ({ text }) => text, keepsBullets = false }: Writing,
): string {
  let text = "";
  let last: Part | undefined;
  const parts = compare(doc.children.filter(hasContent), source.blocks);
  for (const part of joinLists(parts, keepsBullets ? source : NEW_TEXT)) {
    const { nodes, slot, isKept } = part;
    const block = source.blocks[slot!];
    const isInPlace = block && slot === (last ? last.slot! + 1 : 0);
    const joinsAbove = isKept && !isInPlace && wouldJoin(block!, last);
    const written = joinsAbove ? write(nodes) : isKept ? keep(block!) : write(nodes, block);
    if (!written) continue;
    if (isInPlace && (!last || mayStayClose(last, part, source))) text += block.before;
    else if (text) text += "\n\n";
    text += written;
    last = part;
  }
  return text && text + source.end;
}

interface Part {
  nodes: Node[];
  /** The number of the block in the source that it is, or whose place it takes. */
  slot?: number;
  isKept: boolean;
}

/** Where what stood between them is gone, indented code would become a part of a list, or of other code, above it. */
function wouldJoin({ text }: SourceBlock, above?: Part): boolean {
  const last = above?.nodes.at(-1);
  return last !== undefined && (isList(last) || last.type.spec.code === true) && /^(?: {4}|\t)/.test(text);
}

/** Two blocks without an empty line between them stay separate only if both still are of the same kind. */
function mayStayClose(above: Part, below: Part, source: SourceText): boolean {
  return /\n\s*\n/.test(source.blocks[below.slot!]!.before) || [above, below].every((part) => isAsBefore(part, source));
}

const isAsBefore = ({ nodes, slot, isKept }: Part, { blocks }: SourceText) =>
  isKept || nodes[0]!.type === blocks[slot!]?.nodes[0]?.type;

function joinLists(parts: Part[], source: SourceText): Part[] {
  const groups: Part[][] = [];
  const holdsList = (part?: Part) => part?.nodes.some(isList) === true;
  for (const part of parts) {
    const group = groups.at(-1);
    if (holdsList(group?.[0]) && holdsList(part)) group!.push(part);
    else groups.push([part]);
  }
  return groups.flatMap((group) => {
    const stays = (part: Part, index: number) =>
      part.isKept || (isAsBefore(part, source) && part.slot! - index === group[0]!.slot);
    if (group.every(stays)) return group;
    return { ...group[0]!, nodes: group.flatMap(({ nodes }) => nodes), isKept: false };
  });
}

/** How far the comparison looks for the place where both texts go on together. */
const REACH = 100;

function compare(nodes: Node[], blocks: readonly SourceBlock[]): Part[] {
  let [nodeEnd, slotEnd] = [nodes.length, blocks.length];
  const isAt = (node: number, slot: number) =>
    slot < slotEnd &&
    node + blocks[slot]!.nodes.length <= nodeEnd &&
    blocks[slot]!.nodes.every((one, index) => nodes[node + index]?.eq(one));
  const kept = (node: number, slot: number): Part => {
    const own = nodes.slice(node, node + blocks[slot]!.nodes.length);
    return { nodes: own, slot, isKept: !isOpen(blocks, slot) || node + own.length === nodes.length };
  };
  // The blocks below the last change are the same as before, and need no search.
  const tail: Part[] = [];
  while (slotEnd > 0 && isAt(nodeEnd - blocks[slotEnd - 1]!.nodes.length, slotEnd - 1)) {
    slotEnd--;
    nodeEnd -= blocks[slotEnd]!.nodes.length;
    tail.unshift(kept(nodeEnd, slotEnd));
  }
  const parts: Part[] = [];
  let [node, slot] = [0, 0];
  while (node < nodeEnd || slot < slotEnd) {
    if (isAt(node, slot)) {
      parts.push(kept(node, slot));
      node += blocks[slot++]!.nodes.length;
      continue;
    }
    const [nextNode, nextSlot] = findNext(node, slot);
    for (; slot < nextSlot; slot++) {
      if (blocks[slot]!.nodes.length === 0) parts.push({ nodes: [], slot, isKept: true });
      else if (node < nextNode) parts.push({ nodes: [nodes[node++]!], slot, isKept: false });
    }
    for (; node < nextNode; node++) parts.push({ nodes: [nodes[node]!], isKept: false });
  }
  return [...parts, ...tail];

  function findNext(node: number, slot: number): [node: number, slot: number] {
    for (let distance = 1; distance <= REACH; distance++) {
      for (let over = 0; over <= distance; over++) {
        const [atNode, atSlot] = [node + over, slot + distance - over];
        if (isAt(atNode, atSlot) && blocks[atSlot]!.nodes.length > 0) return [atNode, atSlot];
      }
    }
    return [nodeEnd, slotEnd];
  }
}

/** Code or a formula at the end of a text may lack its closing marks, and would take in whatever follows it now. */
function isOpen(blocks: readonly SourceBlock[], slot: number): boolean {
  if (slot < blocks.length - 1) return false;
  const [opening, marks] = /^ {0,3}(`{3,}|~{3,}|\$\$)/.exec(blocks[slot]!.text) ?? [];
  return marks !== undefined && !blocks[slot]!.text.slice(opening!.length).trimEnd().endsWith(marks);
}
