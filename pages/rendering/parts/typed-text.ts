// People don't write Markdown, but type and paste texts such as code, logs and spreadsheet formulas. So only what is
// certainly meant as formatting is formatted: code in backticks, lists, tables, links, formulas and bold words. All
// other characters and blanks are shown unchanged.
import type { List, Nodes, Root } from "mdast";
import { markAddress } from "../markdown/bare-links.ts";
import { isAbsoluteFilePath, isRelativeFileLink } from "../markdown/file-paths.ts";
import { hideSigns } from "../markdown/plain-signs.ts";
import { removeHiddenMarks } from "../markdown/prepare-markdown.ts";
import { changeProse } from "../markdown/prose.ts";
import { findTable } from "../markdown/tables.ts";

/** Marks a piece of Markdown as formatting, so that it isn't escaped. */
type Keep = (syntax: string) => string;

/** Converts typed text to Markdown that is displayed in the same way. */
export function typedToMarkdown(text: string): string {
  const shown = removeHiddenMarks(text).replace(/\r\n?/g, "\n").replaceAll("\x01", "\uFFFD");
  return changeProse(hideSigns(shown, WAVES), (prose) => {
    const syntax: string[] = [];
    const keep: Keep = (piece) => `\x01${syntax.push(piece) - 1}\x01`;
    return markLists(markTables(markWords(prose, keep), keep).split("\n"), keep)
      .map((line) => hideSigns(hideSigns(line, LINE_STARTS), SIGNS))
      .join("\n")
      .replace(/\x01(\d+)\x01/g, (_all, index: string) => syntax[Number(index)]!);
  });
}

/** Text such as "~~~谢谢~~~" doesn't start a code block. */
const WAVES = /^[ \t]*~{3,}(?=[^~\n].*~[ \t]*$)/gm;
const SIGNS = /[\\*_~#>&<[|]|^[ \t]+|[ \t]+$|[ \t]{2,}|\t/g;
const LINE_STARTS = /(?<=^[ \t]*)[-+=:]|(?<=^[ \t]*\d{1,9})[.)]/g;

const LINK = /(?<![\w\])])(!?\[)([^[\]\n]*)\]\(((?:[^\0\n()]|\([^\0\n()]*\))+)\)/g;
const ADDRESS = /(?<![A-Za-z])(?:https?:\/\/|www\.)[^\s<>*\0\x01]+/gi;
const MAIL = /(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g;
/** There are no blanks between Chinese words, so bold text may be directly beside other words. */
const WORD = "(?![\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}])[\\p{L}\\p{N}/]";
const BOLD = new RegExp(
  `(?<!\\*|${WORD}\\.?)\\*\\*(?=[^\\s*/])((?:[^*\\n]|(?<!\\*)\\*(?!\\*))+)(?<=[^\\s/])\\*\\*(?!\\*|\\.?${WORD})`,
  "gu",
);

function markWords(text: string, keep: Keep): string {
  return text
    .replace(LINK, (piece, opening: string, name: string, target: string) =>
      isTarget(target) ? `${keep(opening)}${name}${keep(`](${target})`)}` : piece,
    )
    .replace(ADDRESS, (address) => {
      const [link, rest] = markAddress(address);
      return keep(link) + rest;
    })
    .replace(MAIL, (address) => keep(`<${address}>`))
    .replace(BOLD, (_piece, words: string) => `${keep("**")}${words}${keep("**")}`);
}

/** Not a link, for example: "handlers[0](event)". */
const isTarget = (target: string) =>
  /^(?:https?:\/\/|www\.|mailto:|<)/i.test(target) || isAbsoluteFilePath(target) || isRelativeFileLink(target);

function markTables(text: string, keep: Keep): string {
  let result = "";
  let done = 0;
  for (let table = findTable(text, 0); table; table = findTable(text, done)) {
    const [names, rule, ...rows] = table.text.split("\n");
    const markRow = (row: string) =>
      row
        .replace(/[ \t]+/g, " ")
        .replace(/\\?\|/g, keep)
        .trim();
    result += text.slice(done, table.start) + [markRow(names!), keep(rule!), ...rows.map(markRow)].join("\n");
    done = table.start + table.text.length;
  }
  return result + text.slice(done);
}

const ITEM = /^([ \t]*)([-*]|\d{1,9}\.) +(?=\S)/;

/** A single line with a dash or number isn't a list, and neither are indented lines, as in pasted code. */
function markLists(lines: string[], keep: Keep): string[] {
  const marked: string[] = [];
  /** The column where the text of the last item begins. 0 outside of lists. */
  let offset = 0;
  lines.forEach((line, index) => {
    const [marks, indent, sign] = ITEM.exec(line) ?? [];
    if (marks && (offset > 0 || (!indent && hasNext(lines, index, sign!)))) {
      offset = marks.length;
      marked.push(keep(marks) + line.slice(marks.length));
      return;
    }
    const blanks = /^[ \t]*/.exec(line)![0].length;
    if (offset > 0 && line.trim()) {
      if (blanks >= offset) {
        marked.push(keep(line.slice(0, offset)) + line.slice(offset));
        return;
      }
      // Without an empty line, this line would belong to the item above it.
      if (marked.at(-1)!.trim()) marked.push("");
      offset = 0;
    }
    marked.push(line);
  });
  return marked;
}

function hasNext(lines: string[], index: number, sign: string): boolean {
  const isNumber = /\d/.test(sign);
  for (let next = index + 1; next < lines.length; next++) {
    const [, indent, nextSign] = ITEM.exec(lines[next]!) ?? [];
    if (indent === "") return isNumber ? /\d/.test(nextSign!) : nextSign === sign;
    if (/^\S/.test(lines[next]!)) return false;
  }
  return false;
}

/** Keeps the numbers that were typed for the items of a list. */
export function remarkTypedNumbers() {
  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString();
    const visit = (node: Nodes) => {
      if (node.type === "list" && node.ordered) numberItems(node, source);
      if ("children" in node) node.children.forEach(visit);
    };
    visit(tree);
  };
}

function numberItems({ children }: List, source: string): void {
  for (const item of children) {
    const value = Number.parseInt(source.slice(item.position?.start.offset).slice(0, 9), 10);
    if (!Number.isNaN(value)) item.data = { ...item.data, hProperties: { value: String(value) } };
  }
}
