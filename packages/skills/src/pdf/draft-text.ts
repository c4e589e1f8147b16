// Puts the lines of a PDF's pages together to the paragraphs, headings and tables of a draft.
import type { Line as Place } from "@velmora/documents/pdf/span.ts";
import { between } from "../shared/line-ends.ts";
import { textWidth } from "../shared/text-width.ts";

export interface Line {
  page: number;
  text: string;
  /** Only in a table, whose rows all have its number. */
  row?: { table: number; cells: string[] } | undefined;
  /** Unknown if the text was put together of several places. */
  place?: Place | undefined;
  column: "whole" | "left" | "right";
  /** Shorter lines never end because there is no more room. */
  shortest: number;
}

export interface Picture {
  page: number;
  address: string;
  /** Where its lower side stands. */
  y: number;
  /** How much of the text's width it takes, in percent. */
  share: number;
}

export type Part = Line | Picture;
interface Table {
  number: number;
  /** On which it begins. */
  page: number;
  rows: string[][];
}
type Block = { lines: Line[] } | Table | Picture;

const isText = (part: Part): part is Line => "text" in part && !part.row;
const isParagraph = (block: Block | undefined) => block !== undefined && "lines" in block;

const SENTENCE_END = /[。！？；：.!?:;]["”』」）)]*$/;
const LISTED =
  /^([（(]?([\d一二三四五六七八九十]{1,3}|[a-zA-Z])[.、）)．](?!\d)|第[\d一二三四五六七八九十百]+[章节節條条]|[①-⑳•·●○■□◆◼▪➢✓☐☑–—-]|[Øo]\s|\[\d+\])/u;
/** In the middle of a sentence, it is an amount. */
const CLAUSE = /^\d+(\.\d+)+\s/;
/** Such as "电话：". One after the other is a list, as below a contract. */
const FIELD = /^\P{Ll}[^，。；,.;:：]{0,11}[:：]/u;
const CAPTION = /^(图|圖|Fig(ure|\.)?)\s*[\d一二三四五六七八九十]/;
/** What stays together at the end of a line. */
const FIRST_WORD = /^[（(“‘《「【[]*(?:[!-~–％]+|.)[，。、；：！？）”’》」】％]*/u;
/** As a multiple of the usual letters' size. */
const LARGE = 1.12;
/** In the page's units. */
const SMALL_PRINT = 8;
/** Fewer beside a table are its title and the like. */
const FEWEST_LINES = 4;
/** In Latin letters. */
const LONGEST_HEADING = 80;

export const keyOf = (text: string) => text.replace(/\s/g, "");

/** `named` are the headings in the contents, with their depths. */
export function showParts(parts: readonly Part[], named: ReadonlyMap<string, number>): string {
  const lines = parts.filter((part) => "text" in part);
  const look = measure(
    lines.filter(({ row }) => !row),
    usualSize(lines),
    named,
  );
  const blocks: Block[] = [];
  let last: Block | undefined;
  for (const [index, part] of parts.entries()) {
    // Notes at the end of a page part a paragraph that goes on in the next.
    const above = parts[index - 1]?.page === part.page ? undefined : blocks.findLast((block) => !look.isNote(block));
    const open = [last, above].find((block) => isText(part) && isParagraph(block) && look.goesOn(block.lines, part));
    if (isText(part) && isParagraph(open)) open.lines.push(part);
    else if ("text" in part && part.row && last && "rows" in last && last.number === part.row.table)
      last.rows.push(part.row.cells);
    else if ("text" in part && part.row)
      blocks.push({ number: part.row.table, page: part.page, rows: [part.row.cells] });
    else blocks.push("text" in part ? { lines: [part] } : part);
    last = isParagraph(open) ? open : blocks.at(-1);
  }
  const words = new Set(lines.flatMap(({ text }) => text.toLowerCase().match(/\p{Script=Latin}+/gu) ?? []));
  const shown: string[] = [];
  const joined = joinTables(blocks, look.isNote);
  for (const [index, block] of joined.entries()) {
    const before = joined[index - 1];
    if ("rows" in block) shown.push(showTable(block.rows));
    else if ("address" in block) shown.push(`![](${block.address}){width=${block.share}%}`);
    else {
      const text = block.lines.map(({ text }) => text).reduce((one, other) => join(one, other, words));
      // A whole paragraph may have larger letters, too.
      const depth = textWidth(text) > LONGEST_HEADING * 2 ? 0 : look.depthOf(block.lines[0]!);
      const isCaption = before && "address" in before && CAPTION.test(text);
      const isTitle = index === 0 && look.isTitle(block.lines[0]!);
      if (isCaption) shown.push(`${shown.pop()}\n${plain(text)}`);
      else shown.push(`${depth > 0 ? `${"#".repeat(isTitle ? 1 : depth + 1)} ` : ""}${plain(text)}`);
    }
  }
  return `${shown.join("\n\n")}\n`;
}

function join(text: string, next: string, words: ReadonlySet<string>): string {
  const [, start] = /(\p{Script=Latin}+)-$/u.exec(text) ?? [];
  const [end] = /^\p{Ll}+/u.exec(next) ?? [];
  // "manip-ulation", but "self-tests"
  if (start && end) return (words.has((start + end).toLowerCase()) ? text.slice(0, -1) : text) + next;
  return text + between(text.at(-1), next[0]) + next;
}

/**
 * The size of most letters, in the page's units. Small print doesn't count, nor do tables, which may have letters of their own,
 * unless there is hardly anything else.
 */
export function usualSize(lines: readonly Line[]): number {
  const counts = new Map<number, number>();
  const outside = lines.filter(({ row }) => !row);
  for (const { text, place } of outside.length < FEWEST_LINES ? lines : outside)
    if (place && place.size > SMALL_PRINT) {
      const size = Math.round(place.size * 2) / 2;
      counts.set(size, (counts.get(size) ?? 0) + text.length);
    }
  return [...counts].reduce((one, other) => (other[1] > one[1] ? other : one), [0, 0])[0];
}

/** What is usual in the document tells headings and the ends of paragraphs. */
function measure(lines: readonly Line[], usual: number, named: ReadonlyMap<string, number>) {
  const at = (numbers: readonly number[], part: number) =>
    numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length * part)] ?? 0;
  const usualGap = at(
    lines.flatMap((line, index) => gapBetween(line, lines[index + 1]) ?? []),
    0.5,
  );
  const columns = new Map(
    [...Map.groupBy(lines, ({ column }) => column)].map(([column, own]) => {
      const places = own.flatMap(({ place }) => (place && Math.abs(place.size - usual) < 0.5 ? [place] : []));
      const [lefts, rights] = [places.map(({ left }) => left), places.map(({ right }) => right)];
      return [column, { start: at(lefts, 0.1), end: at(rights, 0.9) }];
    }),
  );
  const columnOf = ({ column }: Line) => columns.get(column)!;

  const isLarge = ({ text, place }: Line) =>
    place !== undefined &&
    place.size > usual * LARGE &&
    /\p{L}/u.test(text) &&
    textWidth(text) <= LONGEST_HEADING &&
    !/[。；，,;：:]$/.test(text);
  const sizes = Map.groupBy(lines.filter(isLarge), ({ place }) => Math.round(place!.size));
  const ranks = [...sizes]
    .filter(([, same]) => same.length > 1)
    .map(([size]) => size)
    .sort((one, other) => other - one);

  /** Of a heading: 1 to 3. */
  function depthOf(line: Line): number {
    const known = named.get(keyOf(line.text));
    if (known) return known;
    if (isLarge(line)) return Math.min(3, Math.max(0, ranks.indexOf(Math.round(line.place!.size))) + 1);
    return line.place && line.place.right + line.place.size * 2 < Math.max(columnOf(line).end, line.shortest)
      ? numberedDepth(line.text)
      : 0;
  }

  /** Whether the last line of a paragraph goes on in the next, whose first word had no room in it. */
  function goesOn(paragraph: readonly Line[], next: Line): boolean {
    const line = paragraph.at(-1)!;
    const isEnd = SENTENCE_END.test(line.text);
    // It may be a line of "____".
    if (![line, next].every(({ text }) => /[\p{L}\p{N}]/u.test(text))) return false;
    if (LISTED.test(next.text) || (isEnd && CLAUSE.test(next.text))) return false;
    if (FIELD.test(paragraph[0]!.text) && FIELD.test(next.text)) return false;
    if (!line.place || !next.place)
      return line.page !== next.page && !isEnd && textWidth(line.text) > LONGEST_HEADING && depthOf(next) === 0;
    const { size, left, right } = line.place;
    const gap = gapBetween(line, next);
    if (Math.abs(next.place.size - size) >= 1) return false;
    const column = columnOf(line);
    const word = (textWidth(FIRST_WORD.exec(next.text)![0]) * size) / 2;
    const isFull = right + word >= Math.max(column.end, line.shortest) - size / 2;
    if (depthOf(line) > 0 || depthOf(next) > 0) {
      const isCentered = left !== next.place.left && Math.abs(left + right - next.place.left - next.place.right) < size;
      return isLarge(line) && isLarge(next) && gap !== undefined && gap < size * 2 && (isFull || isCentered);
    }
    if (gap !== undefined && gap > usualGap * (isEnd ? 1.2 : 1.6)) return false;
    if (!isFull) return false;
    if (line.column !== next.column) return true;
    // A date at the right margin has nothing to do with the text below it.
    if (left > (column.start + column.end) / 2 && next.place.left < left - size) return false;
    const isHanging = paragraph.length === 1 && LISTED.test(line.text);
    if (next.place.left > left + size && !isHanging) return false;
    // Both lines are indented, as the first of each paragraph.
    const isIndented = left > column.start + size * 1.5 && Math.abs(next.place.left - left) < size / 2;
    return !(isEnd && isIndented && paragraph.length === 1 && !isHanging);
  }

  const largest = Math.max(0, ...sizes.keys());
  const isTitle = (line: Line) =>
    isLarge(line) && !LISTED.test(line.text) && !CLAUSE.test(line.text) && Math.round(line.place!.size) === largest;
  const isNote = (block: Block) => isParagraph(block) && (block.lines[0]!.place?.size ?? usual) * LARGE < usual;
  return { depthOf, goesOn, isTitle, isNote };
}

/** Undefined where the next line stands elsewhere. */
function gapBetween(line: Line, next: Line | undefined): number | undefined {
  if (!line.place || !next?.place || line.page !== next.page) return undefined;
  const gap = line.place.y - next.place.y;
  return gap > 0 ? gap : undefined;
}

/** "一、" or "第一章" is 1, "（一）", "第一条" or "1.1" 2, and "1.1.1" 3. */
function numberedDepth(text: string): number {
  if (textWidth(text) > LONGEST_HEADING || /[。！？；：，]|[.!?;:,]$/.test(text)) return 0;
  if (/^(第[\d一二三四五六七八九十]+[章部篇]|[一二三四五六七八九十]+、)/.test(text)) return 1;
  if (/^(（[一二三四五六七八九十]+）|第[\d一二三四五六七八九十百]+[节條条])/.test(text)) return 2;
  const [, parts = ""] = /^\d{1,2}((?:\.\d{1,2}){1,2})(?:\s|(?=\p{Script=Han}))/u.exec(text) ?? [];
  return parts ? parts.split(".").length : 0;
}

/** On the next page, a table goes on if it repeats its head there, or has as many columns. Behind notes, only its head tells. */
function joinTables(blocks: readonly Block[], isNote: (block: Block) => boolean): Block[] {
  const joined: Block[] = [];
  for (const block of blocks) {
    const isAbove = (one: Block) => "rows" in block && "lines" in one && one.lines[0]!.page < block.page && isNote(one);
    const last = joined.findLast((one) => !isAbove(one));
    if (!("rows" in block && last && "rows" in last && block.page > last.page)) {
      joined.push(block);
      continue;
    }
    const isHead = keyOf(last.rows[0]!.join("")) === keyOf(block.rows[0]!.join(""));
    const [rows, more] = isHead
      ? ([last.rows, block.rows].map(joinNameless) as [string[][], string[][]])
      : [last.rows, block.rows];
    const isNext = isHead || last === joined.at(-1);
    if (!isNext || widthOf(rows) !== widthOf(more)) joined.push(block);
    else Object.assign(last, { page: block.page, rows: [...rows, ...more.slice(isHead ? 1 : 0)] });
  }
  return joined;
}

const widthOf = (rows: readonly string[][]) => Math.max(...rows.map((row) => row.length));

/** A column without a name belongs to the one before it. Whether there is one, differs from page to page. */
function joinNameless(rows: string[][]): string[][] {
  const [head] = rows;
  return rows.map((row) => {
    const cells: string[] = [];
    for (const [index, cell] of row.entries()) {
      if (index === 0 || head![index]) cells.push(cell);
      else cells.push([cells.pop(), cell].filter(Boolean).join(" "));
    }
    return cells;
  });
}

/** Keeps the signs of Markdown as they are. */
const plainWords = (text: string) =>
  text
    .replace(
      /[\\*`<$]|~(?=~)|(?<![\p{L}\p{N}_])__?(?!_)|(?<!_)__?(?![\p{L}\p{N}_])|&(?=#?\w+;)|\[(?=[^\]]*\]\(|\^)/gu,
      (signs) =>
        // "\\" in front of a word would stay as it is, and "\(" would begin a formula.
        signs === "\\" ? "&#92;" : signs.replace(/./g, "\\$&"),
    )
    // With such signs, an address that begins as one would take them for its own.
    .replace(/:(?=\/\/)|(?<=www)\./gi, "\\$&");

/** So does what would begin a list, a heading or a note. */
const plain = (text: string) => plainWords(text).replace(/^(\d+)(?=[.)](?!\S))|^(?=[#>+_-]|=+$|\[[^\]]*\]:)/, "$1\\");

function showTable(rows: readonly string[][]): string {
  const width = widthOf(rows);
  const show = (row: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, at) => plainWords(row[at] ?? "").replaceAll("|", "\\|")).join(" | ")} |`;
  return [show(rows[0]!), `|${" --- |".repeat(width)}`, ...rows.slice(1).map(show)].join("\n");
}
