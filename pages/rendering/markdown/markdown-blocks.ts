// Cuts a text into its top-level blocks. Each is drawn by itself, so that a reply which grows changes its last block
// only, and only that one is read again.

import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { type PluggableList, unified } from "unified";
import { remarkFormulas } from "./formulas.ts";
import { findTable } from "./tables.ts";

/** The grammar of messages. A single tilde strikes nothing out: "3~5天，10~20元" is no deletion. */
export const MARKDOWN_GRAMMAR: PluggableList = [[remarkGfm, { singleTilde: false }], remarkFormulas, remarkCjkFriendly];

const parser = unified().use(remarkParse).use(MARKDOWN_GRAMMAR).freeze();

/** A footnote or the address of a link may stand in a quote or list, too, and the address on two lines. */
const FAR_REFERENCES =
  /^(?!\[)[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*\[\^[^\]\n]+\]:|^[ \t]*(?:>|[-*+][ \t]|\d+[.)][ \t])[ \t>]*\[[^\]\n]+\]:|^ {0,3}\[[^\]\n]+\]:[ \t]*\n/m;
export const hasFarReferences = (text: string) => FAR_REFERENCES.test(text);

export type BlockCutter = (text: string) => readonly string[];

/** What may still become the next item of the list before it. */
const HALF_ITEM = /^(?:[-+*]|\d{1,9}[.)]?)?[ \t]*$/;

/** It remembers the last text: what stands before the last block of a text that goes on is final. */
export function createBlockCutter(): BlockCutter {
  let text = "";
  let blocks: readonly string[] = [];
  /** Of the first block that isn't final. */
  let lastStart = 0;
  let lastCount = 1;
  return (next) => {
    if (next === text) return blocks;
    if (hasFarReferences(next)) {
      [text, blocks, lastStart] = [next, [next], 0];
      return blocks;
    }
    const goesOn = blocks.length > lastCount && next.startsWith(text.slice(0, lastStart));
    const known = goesOn ? blocks.slice(0, -lastCount) : [];
    const base = goesOn ? lastStart : 0;
    const cuts = cutBlocks(next.slice(base));
    text = next;
    blocks = [...known, ...cuts.map((cut) => cut.text)];
    lastCount = cuts.length > 1 && HALF_ITEM.test(cuts.at(-1)!.text) ? 2 : 1;
    lastStart = base + (cuts.at(-lastCount)?.start ?? 0);
    return blocks;
  };
}

interface Cut {
  text: string;
  start: number;
  type?: string;
}

/**
 * Code and tables may be very long. They are told from the rest without the parser, which would take its time over
 * them.
 */
function cutBlocks(text: string): Cut[] {
  const cuts: Cut[] = [];
  let done = 0;
  for (let large = findLarge(text, 0); large; large = findLarge(text, done)) {
    const before = text.slice(done, large.start);
    // In HTML and in a large formula, such a line is nothing special.
    if (/^[ \t>]*(?:<|\$\$)/m.test(before)) break;
    const cutsBefore = parseBlocks(before, done);
    const last = cutsBefore.at(-1)?.type;
    // It may be indented code that this line ends.
    if (last === "code") break;
    // To a list or quote, such lines may belong.
    const endsBefore = !last || last === "paragraph" || last === "heading" || /\n[ \t]*\n$/.test(before);
    if (large.type === "table" && !endsBefore) break;
    cuts.push(...cutsBefore, large);
    done = large.start + large.text.length;
  }
  return [...cuts, ...parseBlocks(text.slice(done), done)];
}

function findLarge(text: string, from: number): Cut | undefined {
  const [code, table] = [findCode(text, from), findTable(text, from)];
  return table && (!code || table.start < code.start) ? { ...table, type: "table" } : code;
}

function parseBlocks(text: string, offset: number): Cut[] {
  if (!text.trim()) return [];
  return parser.parse(text).children.map(({ type, position }) => {
    // With its indentation: what follows in the block is indented by as much.
    const start = text.lastIndexOf("\n", position!.start.offset! - 1) + 1;
    return { type, start: offset + start, text: text.slice(start, position!.end.offset!) };
  });
}

interface Code extends Cut {
  /** The line that opens it, without the newline. */
  opening: string;
  code: string;
}

const CODE_START = /^(?:(`{3,})[^`\n]*|(~{3,}).*)$/gm;
/** Patterns see the end of a line in each of them, and Markdown in fewer. */
export const ODD_LINE_ENDS = /[\r\u2028\u2029]/;

/** The next block of fenced code that stands in no list or quote. The last one may have no end yet. */
export function findCode(text: string, from: number): Code | undefined {
  CODE_START.lastIndex = from;
  const found = CODE_START.exec(text);
  if (!found || ODD_LINE_ENDS.test(text)) return undefined;
  const [opening, backticks, tildes] = found;
  const marks = backticks ?? tildes!;
  const start = found.index;
  const codeStart = start + opening.length + 1;
  const end = new RegExp(`^ {0,3}${marks}${marks[0]}*[ \\t]*$`, "gm");
  end.lastIndex = codeStart;
  const closing = end.exec(text);
  const textEnd = text.length - Number(text.endsWith("\n"));
  return {
    start,
    text: text.slice(start, closing ? end.lastIndex : undefined),
    opening,
    code: text.slice(codeStart, Math.max(codeStart, closing ? closing.index - 1 : textEnd)),
  };
}

/** What such a block consists of; undefined for any other. */
export function readCode(block: string): Code | undefined {
  const code = findCode(block, 0);
  return code?.text.length === block.length ? code : undefined;
}
