// Shows a Word document as HTML. The library for this knows lists, looks and pictures. What it would leave out, such as the
// numbers of clauses, is put into the document as text before.
import { OfficeFile } from "@velmora/documents/office-file.ts";
import { documentIn, paragraphStyle, type WordDocument } from "@velmora/documents/word/document.ts";
import { formulaText } from "@velmora/documents/word/formula.ts";
import { readNumbers } from "@velmora/documents/word/numbering.ts";
import { createReader } from "@velmora/documents/word/reader.ts";
import { signText } from "@velmora/documents/word/signs.ts";
import {
  attribute,
  child,
  childElements,
  closest,
  create,
  type Element,
  insert,
  insertAfter,
  isElement,
  remove,
} from "@velmora/documents/xml.ts";
import mammoth from "mammoth";
import { textElement } from "./office-html.ts";

/** Without the styles in the document, which could choose the HTML elements. */
const LOOK = { includeEmbeddedStyleMap: false, styleMap: ["p[style-name='Title'] => h1.title:fresh"] };

/** Of paragraphs and pieces with the same look. A cell of a table has one of each. So many take about 10 s. */
const MOST_PIECES = 100_000;

/** Otherwise, people would take this for the look of their document. */
const NOT_SHOWN = "这里不显示字体、颜色、对齐和分页，请用默认应用打开查看";

export async function convertWord(bytes: Uint8Array): Promise<string> {
  const file = new OfficeFile(bytes, "docx", "show");
  const hasRevisions = file.has(file.main) && /<w:(?:ins|del|moveFrom)\b/.test(file.text(file.main));
  const isLong = takeBeginning(file);
  prepare(file);
  // The library's own way into a file.
  const parts = {
    exists: (part: string) => file.has(part),
    read: async (part: string, encoding?: string) => {
      const content = Buffer.from(file.current(part));
      return encoding ? content.toString(encoding === "base64" ? "base64" : "utf8") : content;
    },
  };
  const html = (await mammoth.convertToHtml({ file: parts } as unknown as { path: string }, LOOK)).value;
  const notices = [
    NOT_SHOWN,
    hasRevisions ? "修订没有标出，文字是全部接受后的样子" : "",
    isLong ? "文档很长，仅显示开头部分" : "",
  ];
  return html && textElement("div", notices.filter(Boolean).join("；"), "office-preview-notice") + html;
}

/** Cuts off the rest of a very long document. Returns whether it did. */
function takeBeginning(file: OfficeFile): boolean {
  const text = file.has(file.main) ? file.text(file.main) : "";
  const ends = Array.from(text.matchAll(/<\/(?:\w+:)?[pr]>/g), ({ 0: tag, index }) => index + tag.length);
  if (ends.length <= MOST_PIECES) return false;
  const beginning = text.slice(0, ends[MOST_PIECES - 1]);
  /** The elements that contain the last piece. */
  const open: string[] = [];
  for (const [tag, end, name = ""] of beginning.matchAll(/<(\/?)([\w:.-]+)(?:"[^"]*"|'[^']*'|[^>"'])*>/g))
    if (end) open.pop();
    else if (!tag.endsWith("/>")) open.push(name);
  const ending = open.toReversed().map((name) => `</${name}>`);
  file.write(file.main, beginning + ending.join(""));
  return true;
}

function prepare(file: OfficeFile): void {
  const document = documentIn(file);
  const hasAsides = file.relations(file.main).some(({ kind }) => /^(header|footer|comments)$/.test(kind));
  // Before anything changes. The library shows notes itself.
  const asides = hasAsides ? createReader(document).sideTexts() : [];
  const body = child(file.xml(file.main).documentElement, "w:body")!;
  // Looked for once, since a document may have a million.
  const parts = Array.from(body.getElementsByTagName("*"));
  writeNumbers(document, parts);
  writeSigns(parts);
  for (const text of asides) if (!/^(脚注|尾注)/.test(text)) insert(body, create(body, "w:p", {}, run(body, text)));
  // Its tree would take up memory while the library makes one of its own.
  file.write(file.main, file.current(file.main));
}

const run = (near: Element, text: string) =>
  create(near, "w:r", {}, create(near, "w:t", { "xml:space": "preserve" }, text));

/** A number goes behind the paragraph's properties, where its text begins. The library makes the points of lists itself. */
function writeNumbers(document: WordDocument, parts: readonly Element[]): void {
  const numberOf = readNumbers(document.file, document.findStyle);
  for (const paragraph of parts) {
    // Texts that stand beside the body, each with a copy for old programs.
    if (!isElement(paragraph, "w:p") || closest(paragraph, "mc:AlternateContent")) continue;
    const number = numberOf(paragraph, paragraphStyle(document, paragraph));
    const look = child(paragraph, "w:pPr");
    if (!number || number === "-") continue;
    if (look) insertAfter(run(paragraph, `${number} `), look);
    else insert(paragraph, run(paragraph, `${number} `), paragraph.firstChild);
  }
}

function writeSigns(parts: readonly Element[]): void {
  for (const node of parts) {
    if (isElement(node, "w:ruby")) replace(node, childElements(child(node, "w:rubyBase"), "w:r"));
    // Fields that Word wrote in the short form, and formulas on a line of their own.
    else if (isElement(node, "w:fldSimple") || isElement(node, "m:oMathPara")) replace(node, childElements(node));
  }
  for (const node of parts) {
    const text = isElement(node, "m:oMath")
      ? formulaText(node)
      : isElement(node, "w:commentReference")
        ? `[批注${attribute(node, "w:id")}]`
        : signText(node);
    const { parentNode: parent } = node;
    if (text === undefined || !parent) continue;
    if (isElement(node, "w:t")) {
      if (text !== node.textContent) node.textContent = text;
    } else if (isElement(node, "w:fldChar")) insert(parent, create(node, "w:t", {}, text), node);
    else replace(node, [closest(node, "w:r") ? create(node, "w:t", {}, text) : run(node, text)]);
  }
  // Its tick is a text now.
  for (const node of parts)
    if (isElement(node, "w:instrText") && /FORMCHECKBOX/.test(node.textContent ?? "")) remove(node);
}

function replace(node: Element, others: readonly Element[]): void {
  for (const other of others) insert(node.parentNode!, other, node);
  remove(node);
}
