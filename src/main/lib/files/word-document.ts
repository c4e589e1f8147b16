// Gives Word documents to the reader with the numbers that Word puts before paragraphs by itself, such as "第七条". They
// are not in the text, but people speak of them.
import { readFile } from "node:fs/promises";
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import { createNumberReader, type NumberReader } from "@velmora/shared/utils/word-numbers.ts";
import type mammoth from "mammoth";
import { SaxesParser } from "saxes";

/** The reader's own way into a file. */
interface DocumentFile {
  exists(part: string): boolean;
  read(part: string, encoding?: string): Promise<string | Uint8Array>;
}

/** What the reader takes in place of a path. */
export async function openWord(path: string): Promise<Parameters<typeof mammoth.convertToHtml>[0]> {
  const { default: zip } = await import("mammoth/lib/zipfile.js");
  const file: DocumentFile = await zip.openArrayBuffer(await readFile(path));
  const main = await findMainPart(file);
  const text = await readNumbered(file, main).catch((error) => {
    console.warn("[文档解析] 无法读取 Word 的自动编号:", error);
    return undefined;
  });
  const read: DocumentFile["read"] = async (part, encoding) =>
    part === main && text !== undefined ? text : file.read(part, encoding);
  return { file: { ...file, read } } as unknown as { path: string };
}

/** Mostly "word/document.xml". */
async function findMainPart(file: DocumentFile): Promise<string> {
  const relations = file.exists("_rels/.rels") ? parse(String(await file.read("_rels/.rels", "utf-8"))).children : [];
  const main = relations.find(({ attributes }) => attributes.Type?.endsWith("/officeDocument"));
  return main?.attributes.Target?.replace(/^\//, "") ?? "word/document.xml";
}

async function readNumbered(file: DocumentFile, main: string): Promise<string | undefined> {
  const [numbering, styles] = ["word/numbering.xml", "word/styles.xml"];
  if (![main, numbering].every(file.exists)) return undefined;
  const parts = await Promise.all(
    [main, numbering, styles].map(async (part) =>
      file.exists(part) ? String(await file.read(part, "utf-8")).replace(/^\uFEFF/, "") : "",
    ),
  );
  const [text, lists, looks] = parts as [string, string, string];
  const styleList = looks ? parse(looks).children : [];
  const byId = new Map(styleList.map((style) => [style.attributes["w:styleId"], style]));
  const findStyle = (id: string | undefined) => (id === undefined ? undefined : byId.get(id));
  const numberOf = createNumberReader(
    {
      attribute: (element, name) => element?.attributes[name],
      childElements: (parent, name) => parent?.children.filter((child) => child.name === name) ?? [],
    },
    parse(lists),
    findStyle,
  );
  return addNumbers(text, numberOf, findStyle);
}

interface XmlElement {
  name: string;
  attributes: Record<string, string>;
  children: XmlElement[];
}

/** `onClose` gets each element with its parents, the innermost last, and the place behind it in the text. */
function parse(xml: string, onClose?: (element: XmlElement, parents: XmlElement[], end: number) => void): XmlElement {
  const root: XmlElement = { name: "", attributes: {}, children: [] };
  const open = [root];
  const parser = new SaxesParser({ position: true, xmlns: false });
  parser.on("opentag", ({ name, attributes }) => {
    const element: XmlElement = { name, attributes, children: [] };
    open.at(-1)!.children.push(element);
    open.push(element);
  });
  parser.on("closetag", () => {
    const element = open.pop()!;
    onClose?.(element, open, parser.position);
  });
  parser.write(xml).close();
  return root.children[0]!;
}

/** A number goes behind the paragraph's properties, where its text begins. */
function addNumbers(
  xml: string,
  numberOf: NumberReader<XmlElement>,
  findStyle: (id: string | undefined) => XmlElement | undefined,
): string {
  const pieces: string[] = [];
  let done = 0;
  parse(xml, (element, parents, end) => {
    const paragraph = parents.at(-1);
    // What has been read is not needed any more.
    if (element.name === "w:p") element.children = [];
    if (element.name !== "w:pPr" || paragraph?.name !== "w:p") return;
    // Texts that stand beside the body, each with a copy for old programs.
    if (parents.some(({ name }) => name === "mc:AlternateContent")) return;
    const style = element.children.find(({ name }) => name === "w:pStyle")?.attributes["w:val"];
    const number = numberOf(paragraph, findStyle(style));
    if (!number || number === "-") return;
    pieces.push(xml.slice(done, end), `<w:r><w:t xml:space="preserve">${escapeMarkup(number)} </w:t></w:r>`);
    done = end;
  });
  return pieces.join("") + xml.slice(done);
}
