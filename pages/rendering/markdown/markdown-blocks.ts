// Cuts a text into its top-level blocks. Each is drawn by itself, so that a reply which grows changes its last block only, and
// only that one is read again.

import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { type PluggableList, unified } from "unified";
import { remarkFormulas } from "./formulas.ts";

/** The grammar of messages. A single tilde strikes nothing out: "3~5天，10~20元" is no deletion. */
export const MARKDOWN_GRAMMAR: PluggableList = [[remarkGfm, { singleTilde: false }], remarkFormulas, remarkCjkFriendly];

const parser = unified().use(remarkParse).use(MARKDOWN_GRAMMAR).freeze();

/** Link definitions and footnotes work across blocks. */
const REFERENCES = /^[ \t>]*(?:(?:[-*+]|\d+[.)])[ \t]+)*\[[^\]\n]+\]:/m;

export type BlockCutter = (text: string) => readonly string[];

/** It remembers the last text: what stands before the last block of a text that goes on is final. */
export function createBlockCutter(): BlockCutter {
  let text = "";
  let blocks: readonly string[] = [];
  let lastStart = 0;
  return (next) => {
    if (next === text) return blocks;
    if (REFERENCES.test(next)) {
      [text, blocks, lastStart] = [next, [next], 0];
      return blocks;
    }
    const goesOn = blocks.length > 1 && next.startsWith(text.slice(0, lastStart));
    const known = goesOn ? blocks.slice(0, -1) : [];
    const base = goesOn ? lastStart : 0;
    const cuts = cutBlocks(next.slice(base));
    text = next;
    blocks = [...known, ...cuts.map((cut) => cut.text)];
    lastStart = base + (cuts.at(-1)?.start ?? 0);
    return blocks;
  };
}

function cutBlocks(text: string): { text: string; start: number }[] {
  return parser.parse(text).children.map(({ position }) => {
    // With its indentation: what follows in the block is indented by as much.
    const start = text.lastIndexOf("\n", position!.start.offset! - 1) + 1;
    return { start, text: text.slice(start, position!.end.offset!) };
  });
}
