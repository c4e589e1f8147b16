// Opens a ".doc" file, as Word wrote it until 2003. The text is stored in pieces, and its formatting in separate
// tables. The constants are defined by the file format.
import { find, read } from "cfb";
import type { CellEdge } from "./edged-rows.ts";
import { type ListedParagraph, numberParagraphs, readOldLists } from "./old-word-lists.ts";
import { Problem } from "./problem.ts";
import { isSymbolFont, symbolText, toSmallSigns } from "./word/signs.ts";

/** The places in the header with the length of each text. The texts follow each other in this order. */
const LENGTHS = { body: 0x4c, footnotes: 0x50, heads: 0x54, comments: 0x5c, endnotes: 0x60, boxes: 0x64 } as const;
/**
 * The places in the header that say where these lists are: the pieces of the text, the formatting of characters and of
 * paragraphs, the styles, and the fonts.
 */
const LISTS = { pieces: 0x1a2, characters: 0xfa, paragraphs: 0x102, styles: 0xa2, fonts: 0x112 } as const;
const LOOK = {
  deleted: 0x0800,
  height: 0x2a48,
  symbol: 0x6a09,
  font: 0x4a4f,
  data: 0x6a03,
  inTable: 0x2416,
  rowEnd: 0x2417,
  row: 0xd608,
  list: 0x460b,
  level: 0x260a,
  /** What comes before it was so until somebody has changed it, and Word has marked the change. */
  changed: 0x2664,
} as const;
const HEIGHTS = [undefined, "superscript", "subscript"] as const;
/** The formatting of a paragraph can be too long for its table. It is then stored in `data`. */
const ELSEWHERE = [0x6645, 0x6646];
const PAGE = 512;

/** The first version of the format that is known here. */
const WORD_97 = 193;

type Story = keyof typeof LENGTHS;

export interface OldWordFile {
  isLocked: boolean;
  /** All texts, one after another. */
  text: string;
  stories: Record<Story, [start: number, end: number]>;
  /** The following sets and maps contain positions in `text`. */
  deleted: Set<number>;
  inTable: Set<number>;
  rowEnds: Map<number, CellEdge[]>;
  /** The signs that stand for characters of symbol fonts, and for raised and lowered numbers. */
  symbols: Map<number, string>;
  /** The symbol fonts in which texts are written. */
  fonts: Map<number, string>;
  /** For fields of forms, where their state is stored in `data`. */
  fields: Map<number, number>;
  data: Buffer;
  /** The numbers that Word prints before paragraphs, such as "第三条 ", by the positions where these begin. */
  numbers: Map<number, string>;
  /** Returns a list to which the header refers, such as that of notes. */
  list(at: number): Buffer;
  /** Returns such a list's positions in the text, each with `size` further bytes. */
  entries(at: number, size: number): { place: number; more: Buffer }[];
}

export function openOldWord(bytes: Uint8Array): OldWordFile {
  const container = read(Buffer.from(bytes), { type: "buffer" });
  // Without the slash, this could be the stream of a document that is embedded in this one.
  const stream = (name: string) => Buffer.from((find(container, `/${name}`)?.content ?? []) as Uint8Array);
  const header = stream("WordDocument");
  if (header.readUInt16LE(2) < WORD_97)
    throw new Problem("这是 Word 95 或更早的格式，读不了。请用户在 Word 或 WPS 里打开，另存为 .docx 后重试。");
  const flags = header.readUInt16LE(0x0a);
  const table = stream(flags & 0x0200 ? "1Table" : "0Table");
  const data = stream("Data");
  const list = (at: number) =>
    table.subarray(header.readUInt32LE(at), header.readUInt32LE(at) + header.readUInt32LE(at + 4));

  let end = 0;
  const stories = Object.fromEntries(
    Object.entries(LENGTHS).map(([story, at]) => {
      const start = end;
      end += header.readUInt32LE(at);
      return [story, [start, end]];
    }),
  ) as OldWordFile["stories"];
  const file: OldWordFile = {
    isLocked: (flags & 0x0100) !== 0,
    text: "",
    stories,
    deleted: new Set(),
    inTable: new Set(),
    rowEnds: new Map(),
    symbols: new Map(),
    fonts: new Map(),
    fields: new Map(),
    data,
    numbers: new Map(),
    list,
    entries: (at, size) => {
      const entries = list(at);
      const count = Math.floor(Math.max(entries.length - 4, 0) / (4 + size));
      return Array.from({ length: count }, (_, index) => {
        const start = (count + 1) * 4 + index * size;
        return { place: entries.readUInt32LE(index * 4), more: entries.subarray(start, start + size) };
      });
    },
  };
  if (file.isLocked) return file;
  const pieces = readPieces(list(LISTS.pieces), header);
  file.text = pieces.map(({ text }) => text).join("");

  /** Returns the positions in the text for a range of the file. */
  const placesOf = (from: number, to: number) =>
    pieces.flatMap((piece) => {
      const first = Math.max(from, piece.from);
      const last = Math.min(to, piece.from + piece.text.length * piece.width);
      const start = piece.start + (first - piece.from) / piece.width;
      return Array.from({ length: Math.max(Math.ceil((last - first) / piece.width), 0) }, (_, index) => start + index);
    });
  const fonts = ifReadable(() => readFonts(list(LISTS.fonts)));
  /** The last raised or lowered text. */
  let small = { text: "", end: -1 };
  for (const { from, to, looks } of readLooks(list(LISTS.characters), header, false)) {
    for (const [look, value] of eachLook(looks, data)) {
      const note = noteOf(file, look, value, fonts);
      if (note) for (const place of placesOf(from, to)) note(place);
      const height = look === LOOK.height && HEIGHTS[value[0]!];
      if (!height) continue;
      const places = placesOf(from, to);
      const text = places.map((place) => file.text[place]).join("");
      const before = small.end === places[0] ? small.text : "";
      small = { text: before + text, end: places.at(-1)! + 1 };
      const shown = toSmallSigns(text, height, before);
      for (const [index, place] of places.entries())
        if (shown[index] !== file.text[place]) file.symbols.set(place, shown[index]!);
    }
  }
  const listed: ListedParagraph[] = [];
  const styles = ifReadable(() => readStyles(list(LISTS.styles), data));
  for (const { to, looks, style } of readLooks(list(LISTS.paragraphs), header, true)) {
    const place = placesOf(to - 2, to).at(-1);
    if (place === undefined) continue;
    const known = new Map(eachLook(looks, data));
    if (known.get(LOOK.inTable)?.[0]) file.inTable.add(place);
    const [use, level] = [LOOK.list, LOOK.level].map((look) => known.get(look) ?? findLook(styles, style, look));
    if (use) listed.push({ start: paragraphStart(file.text, place), use: use.readInt16LE(0), level: level?.[0] ?? 0 });
    if (known.get(LOOK.rowEnd)?.[0]) file.rowEnds.set(place, readRow(known.get(LOOK.row)));
  }
  const lists = ifReadable(() => readOldLists(table, header));
  file.numbers = numberParagraphs(listed, lists);
  return file;
}

/**
 * The file names where a paragraph is stored. That tells where it ends, but not where it begins: its pieces may be anywhere,
 * once Word has only added changes to the file.
 */
function paragraphStart(text: string, end: number): number {
  let start = end;
  while (start > 0 && !"\r\x07\f".includes(text[start - 1]!)) start--;
  return start;
}

/** Returns what a look of characters means for each of their places, if it matters for the text. */
function noteOf(
  { deleted, symbols, fonts, fields }: OldWordFile,
  look: number,
  value: Buffer,
  names: readonly string[],
): ((place: number) => void) | undefined {
  if (look === LOOK.deleted) return (value[0]! & 1) === 1 ? (place) => deleted.add(place) : undefined;
  if (look === LOOK.data) return (place) => fields.set(place, value.readUInt32LE(0));
  const font = look === LOOK.symbol || look === LOOK.font ? names[value.readUInt16LE(0)] : undefined;
  if (look === LOOK.symbol) {
    // Some programs leave out what Word adds to these codes.
    const sign = symbolText(font, value.readUInt16LE(2) | 0xf000) ?? "";
    return (place) => symbols.set(place, sign);
  }
  return font && isSymbolFont(font) ? (place) => fonts.set(place, font) : undefined;
}

/** An entry has its length, 39 bytes about the font, and its name, which ends with a 0. */
function readFonts(list: Buffer): string[] {
  const fonts: string[] = [];
  for (let at = 4; at < list.length; at += 1 + list[at]!)
    fonts.push(list.toString("utf16le", at + 40, at + 1 + list[at]!).replace(/\0.*$/s, ""));
  return fonts;
}

/** Some programs write wrong lists and styles. The text is then read without the numbers of its paragraphs. */
function ifReadable<Entry>(read: () => Entry[]): Entry[] {
  try {
    return read();
  } catch {
    return [];
  }
}

function readPieces(list: Buffer, header: Buffer) {
  let at = 0;
  while (list[at] === 1) at += 3 + list.readUInt16LE(at + 1);
  const places = list.subarray(at + 5);
  const count = Math.floor((places.length - 4) / 12);
  return Array.from({ length: Math.max(count, 0) }, (_, index) => {
    const start = places.readUInt32LE(index * 4);
    const length = places.readUInt32LE(index * 4 + 4) - start;
    const address = places.readUInt32LE((count + 1) * 4 + index * 8 + 2);
    // Pieces with only Latin letters are stored with one byte for each.
    const isNarrow = (address & 0x40000000) !== 0;
    const from = isNarrow ? (address & 0x3fffffff) / 2 : address;
    const width = isNarrow ? 1 : 2;
    const content = header.subarray(from, from + length * width);
    const text = isNarrow ? new TextDecoder("windows-1252").decode(content) : content.toString("utf16le");
    return { start, from, width, text };
  });
}

/** The formatting is stored in pages. Each contains the ranges of the file to which it applies. */
function* readLooks(list: Buffer, header: Buffer, isParagraph: boolean) {
  const count = Math.floor((list.length - 4) / 8);
  for (let index = 0; index < count; index++) {
    const start = (list.readUInt32LE((count + 1) * 4 + index * 4) & 0x3fffff) * PAGE;
    const page = header.subarray(start, start + PAGE);
    const runs = page[PAGE - 1] ?? 0;
    for (let run = 0; run < runs; run++) {
      const at = page[(runs + 1) * 4 + run * (isParagraph ? 13 : 1)]! * 2;
      if (at === 0) continue;
      const length = page[at]!;
      const stored = !isParagraph
        ? page.subarray(at + 1, at + 1 + length)
        : length > 0
          ? page.subarray(at + 1, at + 2 * length)
          : page.subarray(at + 2, at + 2 + 2 * page[at + 1]!);
      const style = isParagraph && stored.length > 1 ? stored.readUInt16LE(0) : 0;
      const looks = isParagraph ? stored.subarray(2) : stored;
      yield { from: page.readUInt32LE(run * 4), to: page.readUInt32LE(run * 4 + 4), looks, style };
    }
  }
}

interface Style {
  base: number;
  looks: Map<number, Buffer>;
}

/** The other styles, such as those for characters, are returned without formatting. */
function readStyles(list: Buffer, data: Buffer): Style[] {
  if (list.length === 0) return [];
  const styles: Style[] = [];
  const fixed = list.readUInt16LE(4);
  for (let at = 2 + list.readUInt16LE(0); at + 2 <= list.length; ) {
    const length = list.readUInt16LE(at);
    const style = list.subarray(at + 2, at + 2 + length);
    at += 2 + length + (length % 2);
    const isOfParagraphs = length > fixed && (style.readUInt16LE(2) & 0xf) === 1;
    // The formatting comes after the style's name.
    const own = isOfParagraphs ? fixed + 4 + style.readUInt16LE(fixed) * 2 : length;
    const looks = isOfParagraphs ? style.subarray(own + 4, own + 2 + style.readUInt16LE(own)) : Buffer.alloc(0);
    styles.push({ base: length > 4 ? style.readUInt16LE(2) >> 4 : NO_STYLE, looks: new Map(eachLook(looks, data)) });
  }
  return styles;
}

const NO_STYLE = 0xfff;

function findLook(styles: readonly Style[], start: number, look: number): Buffer | undefined {
  const seen = new Set<number>();
  for (let number = start; !seen.has(number); number = styles[number]?.base ?? NO_STYLE) {
    seen.add(number);
    const found = styles[number]?.looks.get(look);
    if (found) return found;
  }
  return undefined;
}

/**
 * The length of a value in bytes, by the highest three bits of its number. 0 means that the length is stored with the
 * value.
 */
const SIZES = [1, 1, 2, 4, 2, 2, 0, 3];

function eachLook(looks: Buffer, data: Buffer): [look: number, value: Buffer][] {
  let found: [number, Buffer][] = [];
  for (let at = 0; at + 2 < looks.length; ) {
    const look = looks.readUInt16LE(at);
    at += 2;
    let size = SIZES[look >> 13]!;
    if (look === LOOK.row) size = looks.readUInt16LE(at) + 1;
    else if (size === 0) size = looks[at]! + 1;
    const value = looks.subarray(at, at + size);
    at += size;
    if (value.length < size) break;
    if (ELSEWHERE.includes(look)) {
      const place = value.readUInt32LE(0);
      if (place + 2 < data.length)
        found.push(...eachLook(data.subarray(place + 2, place + 2 + data.readUInt16LE(place)), data));
    } else if (look === LOOK.changed) found = found.filter(([old]) => old !== LOOK.list && old !== LOOK.level);
    else found.push([look, value]);
  }
  return found;
}

function readRow(row: Buffer | undefined): CellEdge[] {
  const count = row?.[2] ?? 0;
  const places = 3;
  const cells = places + (count + 1) * 2;
  return Array.from({ length: count }, (_, index) => {
    const at = cells + index * 20;
    const merge = row && at + 2 <= row.length ? (row.readUInt16LE(at) >> 5) & 3 : 0;
    return { right: row!.readInt16LE(places + (index + 1) * 2), isAbove: merge === 1 };
  });
}
