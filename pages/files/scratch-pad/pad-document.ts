// What the scratch pad's editor can hold, and how that is written out.
import type { AnyExtension } from "@tiptap/core";
import CodeBlockLowlight from "@tiptap/extension-code-block-lowlight";
import Placeholder from "@tiptap/extension-placeholder";
import { DOMSerializer, type Fragment, type Node, type Schema } from "@tiptap/pm/model";
import { common, createLowlight } from "lowlight";
import { CODE_BLOCK_RULE } from "../../rendering/editor/code-block-node.ts";
import { createDocumentExtensions } from "../../rendering/editor/document-extensions.ts";
import { editorHtmlToMarkdown, htmlToMarkdown } from "../../rendering/html-to-markdown.ts";
import { joinPieces, PASTED_PICTURE, type Pieces } from "../../rules/scratch-pad-patch.ts";
import type { ScratchPadEdit } from "../../state/scratch-pad.ts";

export function createPadExtensions(): AnyExtension[] {
  const codeBlock = CodeBlockLowlight.extend({ parseHTML: () => [CODE_BLOCK_RULE] });
  return [
    ...createDocumentExtensions(null, codeBlock.configure({ lowlight: createLowlight(common) }), {
      heading: { levels: [1, 2, 3] },
    }),
    Placeholder.configure({ placeholder: "在此随意书写… 支持 Markdown 快捷输入" }),
  ];
}

export function toEdit(doc: Node): ScratchPadEdit {
  let outline: Outline | undefined;
  const write = (convert: (html: string) => string) => {
    outline ??= outlineOf(doc.content, doc.type.schema);
    return outline.withPictures(convert(outline.html));
  };
  return {
    toHtml: () => joinPieces(write((html) => html)),
    toMarkdown: () => write((html) => htmlToMarkdown(html, { storedForm: true })),
  };
}

export function toClipboardText(content: Fragment, schema: Schema): string {
  const { html, withPictures } = outlineOf(content, schema);
  return joinPieces(withPictures(editorHtmlToMarkdown(html)));
}

/** HTML in which short names stand for the pasted pictures. Their megabytes are neither escaped nor parsed on the way. */
interface Outline {
  html: string;
  withPictures(text: string): Pieces;
}

const PICTURE_NAME = `picture-${crypto.randomUUID()}-`;
const PICTURE_NAMES = new RegExp(`${PICTURE_NAME}(\\d+)`, "g");

function outlineOf(content: Fragment, schema: Schema): Outline {
  const pictures: string[] = [];
  const { nodes, marks } = DOMSerializer.fromSchema(schema);
  const writeImage = (image: Node) => {
    const src = isPasted(image) ? PICTURE_NAME + (pictures.push(image.attrs.src) - 1) : image.attrs.src;
    return nodes[image.type.name]!(image.type.create({ ...image.attrs, src }));
  };
  const serializer = new DOMSerializer({ ...nodes, markdownImage: writeImage, markdownInlineImage: writeImage }, marks);
  // Nothing is loaded in a document without a window.
  const inert = document.implementation.createHTMLDocument();
  serializer.serializeFragment(content, { document: inert }, inert.body);
  return {
    html: inert.body.innerHTML,
    withPictures: (text) =>
      text.split(PICTURE_NAMES).map((piece, index) => (index % 2 === 1 ? pictures[Number(piece)]! : piece)),
  };
}

const pasted = new WeakMap<Node, boolean>();

/** Such an address is the same in HTML and in Markdown. */
function isPasted(image: Node): boolean {
  if (!pasted.has(image))
    pasted.set(image, PASTED_PICTURE.exec(image.attrs.src)?.[0].length === image.attrs.src.length);
  return pasted.get(image)!;
}
