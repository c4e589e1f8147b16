// What people have written into a PDF: the fields of forms, ticks, words typed onto the page, and comments.
import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { commentLine } from "../comments.ts";
import { joinLines } from "../lines.ts";
import { type Box, type Matrix, turnBox } from "./drawn.ts";
import { layOutPage } from "./lines.ts";
import type { TextPiece } from "./pieces.ts";

/** The used part of the library's record, which has no type. `rect` contains the left, bottom, right and top side. */
interface Annotation {
  id: string;
  subtype: string;
  rect: Box;
  hidden?: boolean;
  textContent?: string[];
  contentsObj?: { str: string };
  titleObj?: { str: string };
  /** The words that are highlighted, underlined or struck out. */
  overlaidText?: string;
  /** The comment that this one answers. */
  inReplyTo?: string;
  fieldType?: string;
  fieldValue?: string | string[];
  checkBox?: boolean;
  radioButton?: boolean;
  /** True for a list that opens on a click. Other lists always show their options. */
  combo?: boolean;
  buttonValue?: string;
  exportValue?: string;
  options?: { exportValue: string; displayValue: string }[];
}

const LARGEST_LETTERS = 12;
const MOST_SHOWN_OPTIONS = 20;
/** Of each line next to a note, so many characters are shown. */
const NOTE_LINE = 18;

/**
 * Adds the fields to the page's pieces of text, at the places where people see them. Comments are returned separately.
 */
export async function addFields(
  page: PDFPageProxy,
  pieces: readonly TextPiece[],
  turn: Matrix,
): Promise<{ pieces: TextPiece[]; comments: string[] }> {
  const all = [...pieces];
  const comments: string[] = [];
  const annotations = (await page.getAnnotations()) as Annotation[];
  for (const annotation of annotations) {
    try {
      add(annotation);
    } catch {
      // One that can't be read is left out, and costs no other text.
    }
  }
  return { pieces: all, comments };

  function add(annotation: Annotation): void {
    const { subtype, hidden, contentsObj, titleObj } = annotation;
    // The window of a comment may have no place.
    if (hidden || subtype === "Link" || subtype === "Popup") return;
    const rect = turnBox(annotation.rect, turn);
    const lines =
      subtype === "Widget" ? fieldLines(annotation) : subtype === "FreeText" ? typedLines(annotation) : undefined;
    if (lines) {
      const size = Math.min((rect[3] - rect[1]) / lines.length, LARGEST_LETTERS);
      for (const [index, str] of lines.entries()) {
        const y = rect[1] + (rect[3] - rect[1] + size * (lines.length - 2 * index - 1.6)) / 2;
        place(all, {
          str,
          width: Math.min(rect[2] - rect[0], str.length * size),
          transform: [size, 0, 0, size, rect[0], y],
        });
      }
    } else if (contentsObj?.str.trim()) {
      const text = joinLines(contentsObj.str);
      const asked = annotations.find(({ id }) => id === annotation.inReplyTo) ?? annotation;
      const [words, relation] = asked.overlaidText
        ? [asked.overlaidText]
        : [linesBeside(pieces, turnBox(asked.rect, turn)), "靠近"];
      comments.push(commentLine("批注", text, titleObj?.str, words, relation));
    }
  }
}

/** Returns how the lines next to a note begin. It often stands between two, or at the page's edge. */
function linesBeside(pieces: readonly TextPiece[], [, bottom, , top]: Annotation["rect"]): string {
  const beside = pieces.filter(({ transform: [, , , size = 0, , y = 0] }) => y + size > bottom && y < top);
  return layOutPage(beside)
    .split("\n")
    .map((line) => line.trim().slice(0, NOTE_LINE))
    .join(" / ");
}

function fieldLines(field: Annotation): string[] {
  const { fieldType, fieldValue = "", checkBox, radioButton, exportValue, buttonValue, options = [] } = field;
  if (checkBox || radioButton) {
    const isOn = fieldValue !== "" && fieldValue !== "Off" && fieldValue === (radioButton ? buttonValue : exportValue);
    return [isOn ? "☑" : "☐"];
  }
  if (fieldType === "Tx") return typedLines(field);
  if (fieldType !== "Ch") return [];
  const values = [fieldValue].flat();
  if (!field.combo && options.length <= MOST_SHOWN_OPTIONS)
    return options.map((option) => `${values.includes(option.exportValue) ? "☑" : "☐"} ${option.displayValue.trim()}`);
  return values
    .map((value) => options.find((option) => option.exportValue === value)?.displayValue ?? value)
    .filter(Boolean);
}

/** Returns the lines as the page shows them, or as they are stored if no program has drawn them yet. */
function typedLines({ textContent, fieldValue, contentsObj }: Annotation): string[] {
  const stored = typeof fieldValue === "string" && fieldValue ? fieldValue : (contentsObj?.str ?? "");
  return (textContent ?? stored.split(/\r\n?|\n/)).filter((line) => line.trim());
}

const isTick = ({ str }: TextPiece) => str === "☑" || str === "☐";

/**
 * Inserts a piece after the text on its left or, if there is none, after the text above it. The pieces are in the order
 * of reading.
 */
function place(pieces: TextPiece[], piece: TextPiece): void {
  const [, , , size = 0, left = 0, y = 0] = piece.transform;
  const isInLine = ({ transform: [, , , , , other = 0] }: TextPiece) => Math.abs(other - y) < size * 0.6;
  const best = (fits: (other: TextPiece) => boolean, distance: (other: TextPiece) => number) =>
    pieces.reduce((found, other, index) => {
      if (!other.str.trim() || !fits(other)) return found;
      return found < 0 || distance(other) <= distance(pieces[found]!) ? index : found;
    }, -1);
  const before = best(
    (other) => isInLine(other) && other.transform[4]! < left,
    (other) => left - other.transform[4]!,
  );
  const behind = best(
    (other) => isInLine(other) && other.transform[4]! >= left,
    (other) => other.transform[4]! - left,
  );
  const above = best(
    (other) => other.transform[5]! > y,
    (other) => other.transform[5]! - y,
  );
  // The text for a tick box is often on its right, while the text on its left belongs to another column.
  const gapBefore =
    before < 0 ? Number.POSITIVE_INFINITY : left - pieces[before]!.transform[4]! - pieces[before]!.width;
  const isOfNext =
    behind >= 0 && (before < 0 || (isTick(piece) && pieces[behind]!.transform[4]! - left - size < gapBefore));
  pieces.splice(isOfNext ? behind : before >= 0 ? before + 1 : above + 1, 0, piece);
}
