// Footnotes are numbered across the whole text, and shown after it. Each block is rendered separately, so it gets the
// numbers of the footnotes that it refers to.
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { type BlockCutter, hasFarReferences } from "./markdown-blocks.ts";
import { changeProse } from "./prose.ts";

const NOTE = /^\[\^([^\]\s]+)\]:/;
const FIRST_NOTE = new RegExp(NOTE, "m");
const REFERENCE = /(?<!\\)\[\^([^\]\s]+)\]/g;
const ADDRESS = /^#user-content-fn-/;

export interface Footnotes {
  /** The numbers and names, separated by blanks: "1:a 2:b". */
  numbers: string;
  /** The Markdown from which the footnotes are rendered. */
  source: string;
}

const NO_NOTES: Footnotes = { numbers: "", source: "" };

/** `cutBlocks` remembers the previous text, so always pass the same function for the same text. */
export function readFootnotes(text: string, cutBlocks: BlockCutter): Footnotes {
  const start = text.includes("[^") ? text.search(FIRST_NOTE) : -1;
  if (start < 0 || hasFarReferences(text)) return NO_NOTES;
  const blocks = cutBlocks(text.slice(start));
  const notes = blocks.filter((block) => NOTE.test(block));
  const known = new Set(notes.map((note) => nameIn(NOTE.exec(note)!)));
  const references: string[] = [];
  changeProse([text.slice(0, start), ...blocks.filter((block) => !NOTE.test(block))].join("\n\n"), (prose) => {
    references.push(...Array.from(prose.matchAll(REFERENCE), nameIn).filter((name) => known.has(name)));
    return "";
  });
  if (references.length === 0) return NO_NOTES;
  return {
    numbers: [...new Set(references)].map((name, index) => `${index + 1}:${name}`).join(" "),
    source: [references.map((name) => `[^${name}]`).join(""), ...notes].join("\n\n"),
  };
}

const nameIn = ([, name]: RegExpMatchArray) => name!.toLowerCase();
const nameOf = (entry: string) => entry.slice(entry.indexOf(":") + 1);

/** Returns the numbers that this piece of the text refers to. */
export function numbersFor(piece: string, numbers: string): string {
  if (!numbers || !piece.includes("[^") || NOTE.test(piece)) return "";
  const used = new Set(Array.from(piece.matchAll(REFERENCE), nameIn));
  return numbers
    .split(" ")
    .filter((entry) => used.has(nameOf(entry)))
    .join(" ");
}

/** The parser only recognises a reference if its footnote is in the same text, so this adds empty ones. */
export const standInNotes = (numbers: string) =>
  numbers
    .split(" ")
    .map((entry) => `[^${nameOf(entry)}]: .`)
    .join("\n\n");

interface HtmlNode {
  value?: string;
  properties?: Record<string, unknown>;
  children?: HtmlNode[];
}

const areNotes = ({ properties }: HtmlNode) => properties?.dataFootnotes !== undefined;

/** Removes the empty footnotes that `standInNotes` has added, and sets the correct numbers. */
export function rehypeNumbers(numbers: string) {
  const known = new Map(numbers.split(" ").map((entry) => [nameOf(entry), entry.split(":", 1)[0]]));
  const visit = ({ properties, children = [] }: HtmlNode) => {
    if (properties?.dataFootnoteRef) {
      const name = decodePercent(String(properties.href).replace(ADDRESS, ""));
      children[0]!.value = known.get(name);
    }
    children.forEach(visit);
  };
  return (tree: { children: HtmlNode[] }) => {
    const end = tree.children.findIndex(areNotes);
    if (end >= 0) tree.children.splice(Math.max(0, end - 1));
    visit(tree);
  };
}

export function rehypeOnlyNotes() {
  return (tree: { children: HtmlNode[] }) => {
    tree.children = tree.children.filter(areNotes);
  };
}
