// Reads the text of ".doc" files, as Word wrote them until 2003. Documents of WPS have the same format.
import { commentLine } from "./comments.ts";
import { type EdgedRow, showEdgedRows } from "./edged-rows.ts";
import { boxMark, joinLines, withAsides } from "./lines.ts";
import { readOldComments } from "./old-word-comments.ts";
import { type OldWordFile, openOldWord } from "./old-word-file.ts";
import { Problem } from "./problem.ts";
import { type FieldState, fieldText } from "./word/fields.ts";
import { withSymbols } from "./word/signs.ts";

/**
 * For each kind of note, the place of its list in the file's header, and the number of further bytes in each entry. The
 * next list says where the text of each note begins.
 */
const NOTES = { 脚注: [0xaa, 2], 尾注: [0x20a, 2], 批注: [0xba, 30] } as const;
const NEXT_LIST = 8;
/**
 * The list of headers and footers. Its first six entries are the lines between text and notes. After that, each section
 * has six entries.
 */
const HEADS = { list: 0xf2, dividers: 6, isHead: [true, true, false, false, true, false] };
/** The lists of text boxes, and of the shapes in the text. Both name a shape by its number. */
const BOXES = { texts: 0x25a, textSize: 22, shape: 14, shapes: 0x1da, shapeSize: 26 };
/** The character that stands for a shape. */
const SHAPE = "\b";

export function oldWordText(bytes: Uint8Array): string {
  let file: OldWordFile;
  try {
    file = openOldWord(bytes);
  } catch (cause) {
    if (cause instanceof Problem) throw cause;
    throw new Problem("文件已损坏，或不是 Word 文件。请用户重新打开并另存为 .docx，再重试。", { cause });
  }
  if (file.isLocked) throw new Problem("文件有打开密码。请用户在 Word 或 WPS 里去掉密码，另存为 .docx 后重试。");
  const marks: Marks = new Map();
  for (const [label, [list, size]] of Object.entries(NOTES))
    for (const [index, { place }] of file.entries(list, size).entries()) marks.set(place, `[${label}${index + 1}]`);
  const boxes = placeBoxes(file, marks);
  const asides = [
    ...new Set(headLines(file, marks)),
    ...noteLines(file, marks, "footnotes", "脚注"),
    ...noteLines(file, marks, "endnotes", "尾注"),
    ...noteLines(file, marks, "comments", "批注"),
    ...boxes,
  ];
  return withAsides(readStory(file, file.stories.body, marks), asides).replace(/[\u0002\u0005]/g, "");
}

type Marks = Map<number, string>;

const inOneLine = (file: OldWordFile, range: [number, number], marks: Marks) =>
  joinLines(readStory(file, range, marks).join("\n"));

/** Returns the texts that follow each other in a story. `entries` say where each begins. */
function readParts(
  file: OldWordFile,
  marks: Marks,
  story: keyof OldWordFile["stories"],
  entries: readonly { place: number }[],
): string[] {
  const [start, end] = file.stories[story];
  return entries.map(({ place }, index) => {
    const next = entries[index + 1];
    // Some programs write places that don't exist.
    return inOneLine(file, [start + place, Math.min(next ? start + next.place : end, end)], marks);
  });
}

function headLines(file: OldWordFile, marks: Marks): string[] {
  return readParts(file, marks, "heads", file.entries(HEADS.list, 0)).flatMap((text, index) => {
    const label = HEADS.isHead[index % 6] ? "页眉" : "页脚";
    return text && index >= HEADS.dividers ? [`${label}：${text}`] : [];
  });
}

function noteLines(
  file: OldWordFile,
  marks: Marks,
  story: "footnotes" | "endnotes" | "comments",
  label: keyof typeof NOTES,
): string[] {
  const comments = story === "comments" ? readOldComments(file) : [];
  return readParts(file, marks, story, file.entries(NOTES[label][0] + NEXT_LIST, 0)).flatMap((written, index) => {
    // It begins with its mark.
    const text = written.replace(/^[\u0002\u0005]?\s*/, "");
    const { author, words } = comments[index] ?? {};
    return text ? [commentLine(`${label}${index + 1}`, text, author, words && inOneLine(file, words, new Map()))] : [];
  });
}

/** Adds the text boxes to the marks, where their shapes are. Returns those without a shape in the text. */
function placeBoxes(file: OldWordFile, marks: Marks): string[] {
  const shapes = file.entries(BOXES.shapes, BOXES.shapeSize);
  const places = new Map(shapes.map(({ place, more }) => [more.readInt32LE(0), place]));
  const boxes = file.entries(BOXES.texts, BOXES.textSize);
  return readParts(file, marks, "boxes", boxes).flatMap((text, index) => {
    const place = places.get(boxes[index]!.more.readInt32LE(BOXES.shape));
    if (!text) return [];
    if (place === undefined || file.text[place] !== SHAPE) return [`文本框：${text}`];
    marks.set(place, boxMark(text));
    return [];
  });
}

/** Returns the paragraphs of a text. A table counts as one paragraph, with a line for each row. */
function readStory(file: OldWordFile, [start, end]: [number, number], marks: ReadonlyMap<number, string>): string[] {
  const found: string[] = [];
  const rows: EdgedRow[] = [];
  /**
   * The fields that contain the present position, beginning with the outermost one. `order` is the instruction for
   * Word, and `isShown` is true once the visible result has begun.
   */
  const fields: { order: string; isShown: boolean; state?: number }[] = [];
  let texts: string[] = [];
  let text = "";
  const endTable = () => {
    if (rows.length > 0) found.push(showEdgedRows(rows.splice(0)).join("\n"));
  };
  for (let place = start; place < Math.min(end, file.text.length); place++) {
    const sign = file.text[place]!;
    text += file.numbers.get(place) ?? "";
    if (file.deleted.has(place)) continue;
    const field = fields.at(-1);
    if (sign === "\x13") fields.push({ order: "", isShown: false });
    else if (sign === "\x14" && field) field.isShown = true;
    else if (sign === "\x15") {
      const { order = "", state } = fields.pop() ?? {};
      text += fieldText(order, () => readField(file.data, state));
    } else if (field && !field.isShown) {
      field.order += sign;
      field.state = file.fields.get(place) ?? field.state;
    } else if (sign === "\x07" && file.rowEnds.has(place)) {
      rows.push({ texts, cells: file.rowEnds.get(place)! });
      texts = [];
      text = "";
    } else if (sign === "\x07") {
      texts.push(text);
      text = "";
    } else if (sign === "\r" && !file.inTable.has(place)) {
      endTable();
      found.push(text.trim());
      text = "";
    } else if (sign === "\x01" && /^\s*EMBED Equation/i.test(field?.order ?? "")) text += "[公式]";
    else text += marks.get(place) ?? file.symbols.get(place) ?? signOf(sign, file.fonts.get(place));
  }
  endTable();
  return [...found, text.trim()].filter(Boolean);
}

/** Control characters stand for lines, drawings and notes. */
const SIGNS: Partial<Record<string, string>> = {
  "\r": "\n",
  "\v": "\n",
  "\f": "\n",
  "\x0e": "\n",
  "\x1e": "-",
  "\x01": "[图片]",
  "\t": "\t",
  "\x02": "\x02",
  "\x05": "\x05",
};

const signOf = (sign: string, font: string | undefined) => SIGNS[sign] ?? (sign < " " ? "" : withSymbols(sign, font));

/** The size of the data before that of a field, where the field's name begins after that, and the kind of a list. */
const FIELD = { header: 68, name: 10, list: 2 };

function readField(data: Buffer, at: number | undefined): FieldState {
  if (at === undefined || at + FIELD.header + 10 > data.length) return { chosen: 0, usual: 0, choices: [] };
  const record = data.subarray(at + data.readUInt16LE(at + 4));
  const readNumber = (from: number) => (from + 2 <= record.length ? record.readUInt16LE(from) : 0);
  let place = FIELD.name;
  /** A text begins with its length. Some have a 0 at their end. */
  const readText = (zeros: number) => {
    const [start, length] = [place + 2, readNumber(place) * 2];
    place = start + length + zeros;
    return record.toString("utf16le", start, start + length);
  };
  readText(2);
  const usual = readNumber(place);
  place += 2;
  // The format, the help and the macros.
  for (let more = 5; more > 0; more--) readText(2);
  const count = (readNumber(4) & 3) === FIELD.list ? readNumber(place + 2) : 0;
  place += 6;
  return { chosen: (readNumber(4) >> 2) & 0x1f, usual, choices: Array.from({ length: count }, () => readText(0)) };
}
