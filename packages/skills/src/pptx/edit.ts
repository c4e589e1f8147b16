// Changes an existing deck in its own XML: words and pictures are exchanged, the look stays.
import * as z from "zod/mini";
import { Problem } from "../shared/commands.ts";
import { position } from "../shared/operations.ts";
import { replacePicture } from "../shared/replace-picture.ts";
import { replaceText, setParagraphText } from "../shared/rich-text.ts";
import {
  attribute,
  child,
  childElements,
  descendants,
  type Element,
  insertAfter,
  remove,
  setAttribute,
} from "../shared/xml.ts";
import { type Deck, notesShape, type Shape, type Slide, tableRows } from "./deck.ts";
import { addNotes, copySlide, deleteSlide, moveSlide } from "./slide-parts.ts";

const text = z.string();
const lines = z.union([text, z.array(text)]);

export const deckOperation = z.discriminatedUnion("op", [
  z.strictObject({
    op: z.literal("replace"),
    find: text.check(z.minLength(1)),
    with: text,
    slide: z.optional(position),
  }),
  z.strictObject({ op: z.literal("text"), slide: position, shape: position, with: lines }),
  z.strictObject({
    op: z.literal("cell"),
    slide: position,
    shape: position,
    row: position,
    column: position,
    with: text,
  }),
  z.strictObject({ op: z.literal("picture"), slide: position, shape: position, file: text }),
  z.strictObject({ op: z.literal("notes"), slide: position, with: lines }),
  z.strictObject({ op: z.literal("duplicate"), slide: position }),
  z.strictObject({ op: z.literal("delete"), slide: position }),
  z.strictObject({ op: z.literal("move"), slide: position, to: position }),
]);

export type DeckOperation = z.output<typeof deckOperation>;

/** Numbers are those of the deck before the first change. Gives a line for each operation. */
export function changeDeck(deck: Deck, operations: readonly DeckOperation[]): string[] {
  const { file, slides } = deck;

  function slideAt(number: number): Slide {
    const found = slides[number - 1];
    if (!found) throw new Problem(`没有第 ${number} 页，共 ${slides.length} 页。`);
    if (!found.entry.parentNode) throw new Problem(`第 ${number} 页已被前面的操作删除。`);
    return found;
  }

  function shapeAt(slide: number, number: number, kind: Shape["kind"], name: string): Element {
    const { shapes } = slideAt(slide);
    const found = shapes[number - 1];
    if (!found) throw new Problem(`第 ${slide} 页没有形状 ${number}，共 ${shapes.length} 个。先用 read 核对编号。`);
    if (found.kind !== kind) throw new Problem(`第 ${slide} 页的形状 ${number} 不是${name}。先用 read 核对编号。`);
    return found.element;
  }

  function apply(operation: DeckOperation): string {
    switch (operation.op) {
      case "replace": {
        const { find, with: text, slide } = operation;
        if (text.includes("\n")) throw new Problem("替换的文字不能分行。要改成几段，用 text。");
        // Copies that were made before are slides too, deleted ones no more.
        const all = file.relations(file.main).filter(({ kind }) => kind === "slide");
        const parts = slide === undefined ? all.map(({ target }) => target) : [slideAt(slide).part];
        const paragraphs = parts.flatMap((part) => descendants(file.xml(part), "a:p"));
        const count = paragraphs.reduce((sum, paragraph) => sum + replaceText(paragraph, "a", find, text), 0);
        if (count === 0) throw new Problem(`没有找到“${find}”。用 read 核对原文；一次只能查找同一段里的文字。`);
        return `替换“${find}”：${count} 处`;
      }
      case "text":
        setLines(shapeAt(operation.slide, operation.shape, "text", "文字"), operation.with);
        return `改写第 ${operation.slide} 页形状 ${operation.shape}`;
      case "cell": {
        const { slide, shape, row, column } = operation;
        const cell = tableRows(shapeAt(slide, shape, "table", "表格"))[row - 1]?.[column - 1];
        if (!cell) throw new Problem(`第 ${slide} 页的表格没有第 ${row} 行第 ${column} 格。`);
        setLines(cell, operation.with);
        return `改写第 ${slide} 页表格第 ${row} 行第 ${column} 格`;
      }
      case "picture": {
        const { slide, shape, file: address } = operation;
        const element = shapeAt(slide, shape, "picture", "图片");
        const blip = descendants(element, "a:blip")[0];
        if (!blip) throw new Problem(`第 ${slide} 页的形状 ${shape} 没有可换的图片。`);
        replacePicture(file, slideAt(slide).part, blip, address, descendants(element, "a:xfrm"));
        return `换掉第 ${slide} 页的图片 ${shape}`;
      }
      case "notes": {
        const slide = slideAt(operation.slide);
        setLines(notesShape(deck, slide) ?? addNotes(deck, slide), operation.with);
        return `改写第 ${operation.slide} 页的备注`;
      }
      case "duplicate":
        copySlide(deck, slideAt(operation.slide));
        return `复制第 ${operation.slide} 页，副本在它后面`;
      case "delete":
        if (childElements(slideAt(operation.slide).entry.parentNode).length === 1)
          throw new Problem("只剩这一页，不能删除。");
        deleteSlide(deck, slideAt(operation.slide));
        return `删除第 ${operation.slide} 页`;
      case "move": {
        const { slide, to } = operation;
        if (to > slides.length) throw new Problem(`没有第 ${to} 页，共 ${slides.length} 页。`);
        moveSlide(slideAt(slide), to);
        return `把第 ${slide} 页移到第 ${to} 页`;
      }
    }
  }

  return operations.map((operation, index) => {
    try {
      return apply(operation);
    } catch (error) {
      if (!(error instanceof Problem)) throw error;
      throw new Problem(`第 ${index + 1} 个操作（${operation.op}）：${error.message} 什么都没有改动。`);
    }
  });
}

/** Each line becomes a paragraph; two spaces in front put it a level deeper. It looks as paragraphs of its level did. */
function setLines(holder: Element, given: string | readonly string[]): void {
  const body = child(holder, "p:txBody") ?? child(holder, "a:txBody")!;
  const old = childElements(body, "a:p");
  const levelOf = (paragraph: Element) => Number(attribute(child(paragraph, "a:pPr"), "lvl") ?? 0);
  const lines = [given].flat().flatMap((line) => line.split("\n"));
  let last = old.at(-1)!;
  for (const [index, line] of lines.entries()) {
    const level = Math.floor(line.search(/\S|$/) / 2);
    const same =
      old[index] && levelOf(old[index]) === level ? old[index] : old.find((entry) => levelOf(entry) === level);
    const paragraph = (same ?? old[index] ?? old.at(-1)!).cloneNode(true) as Element;
    const look = child(paragraph, "a:pPr");
    if (!same && look) setAttribute(look, "lvl", level);
    setParagraphText(paragraph, "a", line.trim());
    insertAfter(paragraph, last);
    last = paragraph;
  }
  for (const paragraph of old) remove(paragraph);
}
