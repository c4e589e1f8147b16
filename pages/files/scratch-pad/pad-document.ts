// Defines what the editor of the scratch pad can contain, and converts it to Markdown.
import type { AnyExtension } from "@tiptap/core";
import CodeBlockLowlight from "@tiptap/extension-code-block-lowlight";
import Placeholder from "@tiptap/extension-placeholder";
import { DOMSerializer, Fragment, type Node, type Schema } from "@tiptap/pm/model";
import { common, createLowlight } from "lowlight";
import { CODE_BLOCK_RULE } from "../../rendering/editor/code-block-node.ts";
import { createDocumentExtensions } from "../../rendering/editor/document-extensions.ts";
import { keepUnchanged } from "../../rendering/editor/keep-unchanged.ts";
import {
  hasContent,
  listMarks,
  type SourceBlock,
  type SourceText,
  writeWithSource,
} from "../../rendering/editor/source-text.ts";
import { editorHtmlToMarkdown, htmlToMarkdown } from "../../rendering/html-to-markdown.ts";
import { joinPieces, PASTED_PICTURE, type Pieces } from "../../rules/scratch-pad-patch.ts";
import type { PadEdit } from "./pad-text.ts";

export function createPadExtensions(): AnyExtension[] {
  const codeBlock = CodeBlockLowlight.extend({ parseHTML: () => [CODE_BLOCK_RULE] });
  return [
    ...createDocumentExtensions(null, codeBlock.configure({ lowlight: createLowlight(common) }), {
      heading: { levels: [1, 2, 3] },
    }),
    Placeholder.configure({ placeholder: "在此随意书写… 支持 Markdown 快捷输入" }),
  ];
}

/** Markdown has no empty paragraphs, but keeps one that holds such a blank. */
const EMPTY_LINE = "\u00A0";

const changeLines = (doc: Node, change: (line: Node, index: number) => Node) =>
  doc.copy(Fragment.fromArray(doc.children.map(change)));

/** Those at the end aren't stored. */
function storeEmptyLines(doc: Node): Node {
  const end = doc.children.findLastIndex(hasContent);
  return changeLines(doc, (line, index) =>
    index < end && !hasContent(line) ? line.copy(Fragment.from(doc.type.schema.text(EMPTY_LINE))) : line,
  );
}

export function showEmptyLines(doc: Node): Node {
  return changeLines(doc, (line) =>
    line.type.name === "paragraph" && line.textContent === EMPTY_LINE ? line.copy(Fragment.empty) : line,
  );
}

/** Returns the text for a file of the person's own, which needs no signs for empty lines. */
export function toExport(doc: Node, source?: SourceText): string {
  const filled = doc.copy(Fragment.fromArray(doc.children.filter(hasContent)));
  return toEdit(filled, source).toMarkdown().join("");
}

export function toEdit(doc: Node, source?: SourceText): Omit<PadEdit, "loaded"> {
  const write = (blocks: Node[], replaced?: string) => {
    const options = { storedForm: true, listMarks: listMarks(replaced) };
    return withPictures(Fragment.fromArray(blocks), doc.type.schema, (html) => htmlToMarkdown(html, options));
  };
  return {
    toHtml: () => joinPieces(withPictures(doc.content, doc.type.schema, (html) => html)),
    toMarkdown() {
      const pictures: string[] = [];
      const name = (pieces: Pieces) =>
        pieces.map((piece, index) => (index % 2 === 1 ? nameOf(findOrAdd(pictures, piece)) : piece)).join("");
      const read = ({ text }: SourceBlock) => text.split(PASTED_PICTURE);
      const nameIn = (block: SourceBlock) => {
        const text = name(once(block, read));
        return text === block.text ? block : { ...block, text };
      };
      const writeOne = (block: Node, replaced?: SourceBlock) => {
        const old = replaced && nameIn(replaced);
        const writeAlone = (one: Node) => name(write([one], old?.text));
        return putBack(keepUnchanged(block, old, writeAlone, source?.references), pictures);
      };
      const text = writeWithSource(storeEmptyLines(doc), {
        source,
        write: ([block, ...lists], replaced) =>
          name(lists.length > 0 ? write([block!, ...lists]) : once(block!, (one) => writeOne(one, replaced))),
        keep: (block) => name(once(block, read)),
      });
      return putBack(text, pictures);
    },
  };
}

function findOrAdd(pictures: string[], picture: string): number {
  const index = pictures.indexOf(picture);
  return index < 0 ? pictures.push(picture) - 1 : index;
}

/**
 * The Markdown of each block. While the person types, the pad is converted twice a second, but most blocks don't
 * change.
 */
const written = new WeakMap<object, Pieces>();

function once<Block extends object>(block: Block, write: (block: Block) => Pieces): Pieces {
  if (!written.has(block)) written.set(block, write(block));
  return written.get(block)!;
}

export function toClipboardText(content: Fragment, schema: Schema): string {
  // Without an element around it, the parser would remove the indent of the first line.
  const write = (html: string) => editorHtmlToMarkdown(`<div>${html}</div>`, { skipMarkdownEscape: true });
  return joinPieces(withPictures(content, schema, write));
}

const PICTURE_NAME = `picture-${crypto.randomUUID()}-`;
const PICTURE_NAMES = new RegExp(`${PICTURE_NAME}(\\d+)`, "g");
const nameOf = (index: number) => PICTURE_NAME + index;
const putBack = (text: string, pictures: string[]): Pieces =>
  text.split(PICTURE_NAMES).map((piece, index) => (index % 2 === 1 ? pictures[Number(piece)]! : piece));

/**
 * Converts the document with short placeholders for pasted pictures, so that their data, often several megabytes, isn't
 * escaped and parsed.
 */
function withPictures(content: Fragment, schema: Schema, convert: (html: string) => string): Pieces {
  const pictures: string[] = [];
  const { nodes, marks } = DOMSerializer.fromSchema(schema);
  const writeImage = (image: Node) => {
    const src = isPasted(image) ? nameOf(pictures.push(image.attrs.src) - 1) : image.attrs.src;
    return nodes[image.type.name]!(image.type.create({ ...image.attrs, src }));
  };
  const serializer = new DOMSerializer({ ...nodes, markdownImage: writeImage, markdownInlineImage: writeImage }, marks);
  // A document without a window doesn't load any pictures.
  const inert = document.implementation.createHTMLDocument();
  serializer.serializeFragment(content, { document: inert }, inert.body);
  return putBack(convert(inert.body.innerHTML), pictures);
}

const pasted = new WeakMap<Node, boolean>();

/** Whether the whole URL of the picture is pasted data. Such a URL doesn't need escaping in HTML or Markdown. */
function isPasted(image: Node): boolean {
  if (!pasted.has(image))
    pasted.set(image, PASTED_PICTURE.exec(image.attrs.src)?.[0].length === image.attrs.src.length);
  return pasted.get(image)!;
}
