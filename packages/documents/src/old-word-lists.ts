// Reads the numbered lists of a ".doc" file, as Word wrote it until 2003. The constants are defined by the file format.
import { countLists, type ListLevel } from "./word/list-numbers.ts";

/**
 * The places in the header that say where the lists are, and where their uses are. Each use can change the list for
 * some paragraphs.
 */
const LISTS = 0x2e2;
const USES = 0x2ea;
const SIZES = { list: 28, use: 16, level: 28 };
const FORMATS: Partial<Record<number, string>> = {
  1: "upperRoman",
  2: "lowerRoman",
  3: "upperLetter",
  4: "lowerLetter",
  10: "ideographDigital",
  11: "japaneseCounting",
  18: "decimalEnclosedCircle",
  22: "decimalZero",
  23: "bullet",
  28: "decimalEnclosedCircleChinese",
  30: "ideographTraditional",
  31: "ideographZodiac",
  33: "taiwaneseCounting",
  35: "taiwaneseCountingThousand",
  37: "chineseCounting",
  38: "chineseLegalSimplified",
  39: "chineseCountingThousand",
  255: "none",
};

export interface ListedParagraph {
  /** The position in the text where the paragraph begins. */
  start: number;
  /** The number of its use in the result of `readOldLists`, from 1 on. */
  use: number;
  level: number;
}

/** Returns the number of each paragraph, such as "第三条 ", by the position where the paragraph begins. */
export function numberParagraphs(
  paragraphs: readonly ListedParagraph[],
  lists: readonly OldList[],
): Map<number, string> {
  const count = countLists();
  const numbers = new Map<number, string>();
  for (const { start, use, level } of paragraphs.toSorted((one, other) => one.start - other.start)) {
    const { id, levels = [], restarts } = lists[use - 1] ?? {};
    if (!levels[level]) continue;
    const number = count(String(id), String(use), levels.slice(0, level + 1), restarts?.get(level));
    if (number) numbers.set(start, `${number} `);
  }
  return numbers;
}

/** A list with the changes for the paragraphs that use it in this way. */
interface OldList {
  id: number;
  levels: ListLevel[];
  /** For each level, the number with which these paragraphs begin again. */
  restarts: Map<number, number>;
}

export function readOldLists(table: Buffer, header: Buffer): OldList[] {
  const [lists, uses] = [header.readUInt32LE(LISTS), header.readUInt32LE(USES)];
  if (header.readUInt32LE(LISTS + 4) === 0 || header.readUInt32LE(USES + 4) === 0) return [];
  const levelsOf = new Map<number, ListLevel[]>();
  const count = table.readUInt16LE(lists);
  /** The position of the next level. The levels of all lists come after the lists themselves. */
  let at = lists + 2 + count * SIZES.list;
  const nextLevel = () => {
    const { level, end } = readLevel(table, at);
    at = end;
    return level;
  };
  for (let index = 0; index < count; index++) {
    const list = lists + 2 + index * SIZES.list;
    const isSimple = (table[list + 26]! & 1) === 1;
    levelsOf.set(table.readInt32LE(list), Array.from({ length: isSimple ? 1 : 9 }, nextLevel));
  }
  const number = table.readUInt32LE(uses);
  at = uses + 4 + number * SIZES.use;
  return Array.from({ length: number }, (_, index) => {
    const use = uses + 4 + index * SIZES.use;
    const id = table.readInt32LE(use);
    const levels = [...(levelsOf.get(id) ?? [])];
    const restarts = new Map<number, number>();
    at += 4;
    for (let changes = table[use + 12]!; changes > 0; changes--) {
      const [start, flags] = [table.readInt32LE(at), table.readUInt32LE(at + 4)];
      at += 8;
      const level = flags & 0xf;
      if (flags & 0x20) levels[level] = nextLevel();
      if (flags & 0x10) restarts.set(level, flags & 0x20 ? levels[level]!.start : start);
    }
    return { id, levels, restarts };
  });
}

/**
 * A level consists of a part with a fixed length, two parts with formatting, and the text of the number. In that text,
 * the characters with the codes 0 to 8 stand for the numbers of the levels.
 */
function readLevel(table: Buffer, at: number): { level: ListLevel; end: number } {
  const text = at + SIZES.level + table[at + 24]! + table[at + 25]!;
  const end = text + 2 + table.readUInt16LE(text) * 2;
  const flags = table[at + 5]!;
  return {
    level: {
      start: table.readInt32LE(at),
      format: FORMATS[table[at + 4]!] ?? "decimal",
      isInDigits: (flags & 4) !== 0,
      restartsBelow: flags & 8 ? table[at + 26] : undefined,
      text: table.toString("utf16le", text + 2, end).replace(/[\0-\x08]/g, (sign) => `%${sign.charCodeAt(0) + 1}`),
    },
    end,
  };
}
