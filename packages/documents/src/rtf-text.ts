// The text of an RTF file, with the same marks as that of a Word document.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { commentLine } from "./comments.ts";
import { boxMark, withAsides } from "./lines.ts";
import { RtfReader, type TextEnd } from "./rtf-reader.ts";
import { fieldText, UNCHANGED } from "./word/fields.ts";
import { formulaText } from "./word/formula.ts";
import { NAMESPACES, parseXml } from "./xml.ts";

const MARKS = /\[(脚注|尾注|批注)\d+\]/g;
/** Stands at both ends of the words that a comment is about until the text is complete. */
const END_OF_WORDS = /\u0001\w*\u0002/g;

/** `source` has one character for each byte of the file. */
export function parseRtf(source: string): string {
  const heads = new Set<string>();
  const notes = { 脚注: [] as string[], 尾注: [] as string[] };
  const comments: { author: string; text: string }[] = [];
  let author = "";
  let choices: string[] = [];

  const head = (label: string) => (text: string) => text && heads.add(`${label}：${text}`);
  /** What stands before a point of a list: a number, or a sign. Word also uses the letter "o" as one. */
  const point = (text: string) => text && reader.write(/^(o|[^\p{L}\p{N}]+)$/u.test(text) ? "- " : `${text} `);
  const markWords = (id: string) => reader.write(`\u0001${id}\u0002`);
  const ends: Partial<Record<string, TextEnd>> = {
    ...Object.fromEntries(["header", "headerl", "headerr", "headerf"].map((word) => [word, head("页眉")])),
    ...Object.fromEntries(["footer", "footerl", "footerr", "footerf"].map((word) => [word, head("页脚")])),
    footnote: (text, words) => {
      const kind = words.has("ftnalt") ? "尾注" : "脚注";
      reader.write(`[${kind}${notes[kind].push(text)}]`);
    },
    listtext: point,
    pntext: point,
    atrfstart: markWords,
    atrfend: markWords,
    // Stands in the comment itself.
    atnref: markWords,
    atnauthor: (text) => {
      author = text;
    },
    annotation: (text) => reader.write(`[批注${comments.push({ author, text })}]`),
    // The value of a shape's property, which may be a picture.
    sv: (text) => reader.write(text.startsWith("[") ? text : ""),
    shptxt: (text) => reader.write(boxMark(text)),
    moMath: (markup) => reader.write(`[公式：${formulaOf(markup)}]`),
    ffl: (text) => choices.push(text),
    fldinst: (order, words) => {
      const [chosen = UNCHANGED, usual = 0] = ["ffres", "ffdefres"].map((word) => words.get(word));
      reader.write(fieldText(order, () => ({ chosen, usual, choices })));
      choices = [];
    },
  };
  const reader = new RtfReader((word, words) =>
    words.has("moMath") && word.startsWith("m") ? (text) => reader.write(formulaPart(word, text)) : ends[word],
  );

  const body = reader.read(source);
  const commented = wordsBetweenMarks(body);
  const asides = [
    ...heads,
    ...Object.entries(notes).flatMap(([kind, texts]) => texts.map((text, index) => `${kind}${index + 1}：${text}`)),
    ...comments.flatMap(({ author, text }, index) => {
      const [mark = ""] = text.match(END_OF_WORDS) ?? [];
      const line = commentLine(`批注${index + 1}`, text, author, commented.get(mark)?.replace(MARKS, ""));
      return text === mark ? [] : line;
    }),
  ];
  return withAsides([body], asides).replace(END_OF_WORDS, "");
}

/** Returns what stands between the two marks of each comment. */
function wordsBetweenMarks(body: string): Map<string, string> {
  const starts = new Map<string, number>();
  const words = new Map<string, string>();
  for (const { 0: mark, index } of body.matchAll(END_OF_WORDS)) {
    const start = starts.get(mark);
    if (start === undefined) starts.set(mark, index + mark.length);
    else if (!words.has(mark)) words.set(mark, body.slice(start, index));
  }
  return words;
}

/** Formulas have the same parts as in Word documents, such as "mnum" for "m:num". */
function formulaPart(word: string, text: string): string {
  const name = word.slice(1);
  if (name === "r") return `<m:r><m:t>${escapeMarkup(text)}</m:t></m:r>`;
  return text && !text.startsWith("<m:")
    ? `<m:${name} m:val="${escapeMarkup(text)}"/>`
    : `<m:${name}>${text}</m:${name}>`;
}

const formulaOf = (markup: string) =>
  formulaText(parseXml(`<m:oMath xmlns:m="${NAMESPACES.m}">${markup}</m:oMath>`, "公式").documentElement!);
