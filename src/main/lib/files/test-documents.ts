// Small documents for tests, made from a few lines of text.
import { utils, write } from "cfb";
import { zipSync } from "fflate";

/** A ZIP file of XML parts, as all newer formats are. */
export function zipOf(parts: Record<string, string>): Buffer {
  const zip = utils.cfb_new();
  for (const [name, content] of Object.entries(parts)) utils.cfb_add(zip, name, Buffer.from(content));
  utils.cfb_del(zip, "/\u0001Sh33tJ5");
  return write(zip, { fileType: "zip", type: "buffer" }) as Buffer;
}

/** The same, packed: its parts may be far larger than it is. */
export function packedZipOf(parts: Record<string, string | Uint8Array>): Uint8Array {
  const entries = Object.entries(parts).map(([name, part]) => [
    name,
    typeof part === "string" ? Buffer.from(part) : part,
  ]);
  return zipSync(Object.fromEntries(entries), { level: 1 });
}

const types = (part: string, kind: string) =>
  `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Override PartName="/${part}" ContentType="application/vnd.openxmlformats-officedocument.${kind}.main+xml"/></Types>`;
export const relations = (...targets: [kind: string, target: string][]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${targets.map(([kind, target], index) => `<Relationship Id="r${index + 1}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${kind}" Target="${target}"/>`).join("")}</Relationships>`;
const SHEET = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';
const REFERENCES = 'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"';
const SLIDE = `xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main" ${REFERENCES}`;

const WORD = [
  ["w", "http://schemas.openxmlformats.org/wordprocessingml/2006/main"],
  ["w14", "http://schemas.microsoft.com/office/word/2010/wordml"],
  ["m", "http://schemas.openxmlformats.org/officeDocument/2006/math"],
  ["v", "urn:schemas-microsoft-com:vml"],
]
  .map(([prefix, name]) => ` xmlns:${prefix}="${name}"`)
  .join("");

/** `body` is the XML of its paragraphs and tables, `parts` that of others by their kind: "footnotes", "header". */
export const wordParts = (body: string, parts: Record<string, string> = {}) => ({
  "[Content_Types].xml": types("word/document.xml", "wordprocessingml.document"),
  "_rels/.rels": relations(["officeDocument", "word/document.xml"]),
  "word/document.xml": `<w:document${WORD}><w:body>${body}</w:body></w:document>`,
  "word/_rels/document.xml.rels": relations(
    ...Object.keys(parts).map((kind): [string, string] => [kind, `${kind}.xml`]),
  ),
  ...Object.fromEntries(
    Object.entries(parts).map(([kind, xml]) => [`word/${kind}.xml`, xml.replace(/^<[\w:]+/, (start) => start + WORD)]),
  ),
});

export const wordOf = (text: string) => zipOf(wordParts(`<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`));

export const spreadsheetOf = (text: string) =>
  zipOf({
    "[Content_Types].xml": types("xl/workbook.xml", "spreadsheetml.sheet"),
    "_rels/.rels": relations(["officeDocument", "xl/workbook.xml"]),
    "xl/workbook.xml": `<workbook ${SHEET} ${REFERENCES}><sheets><sheet name="S" sheetId="1" r:id="r1"/></sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relations(["worksheet", "worksheets/sheet1.xml"]),
    "xl/worksheets/sheet1.xml": `<worksheet ${SHEET}><sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>${text}</t></is></c></row></sheetData></worksheet>`,
  });

/** Each sheet is given as the XML of its rows. */
export const workbookParts = (sheets: readonly string[], properties = "") => ({
  "xl/workbook.xml": `<workbook ${SHEET} ${REFERENCES}>${properties}<sheets>${sheets.map((_, index) => `<sheet name="表${index + 1}" r:id="r${index + 1}"/>`).join("")}</sheets></workbook>`,
  "xl/_rels/workbook.xml.rels": relations(
    ...sheets.map((_, index): [string, string] => ["worksheet", `worksheets/${index}.xml`]),
  ),
  ...Object.fromEntries(
    sheets.map((rows, index) => [
      `xl/worksheets/${index}.xml`,
      `<worksheet ${SHEET}><sheetData>${rows}</sheetData></worksheet>`,
    ]),
  ),
});

/** With one slide, whose only shape holds these paragraphs. */
export const slideParts = (paragraphs: string) => ({
  "[Content_Types].xml": types("ppt/presentation.xml", "presentationml.presentation"),
  "_rels/.rels": relations(["officeDocument", "ppt/presentation.xml"]),
  "ppt/presentation.xml": `<p:presentation ${SLIDE}><p:sldIdLst><p:sldId id="256" r:id="r1"/></p:sldIdLst></p:presentation>`,
  "ppt/_rels/presentation.xml.rels": relations(["slide", "slides/slide1.xml"]),
  "ppt/slides/slide1.xml": slideOf(paragraphs),
});

export const slidesOf = (text: string) => zipOf(slideParts(`<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`));

/** With one shape that holds these paragraphs. */
export const slideOf = (paragraphs: string, role = "title") =>
  `<p:sld ${SLIDE}><p:cSld><p:spTree><p:sp><p:nvSpPr><p:cNvPr id="2" name=""/><p:cNvSpPr/><p:nvPr><p:ph type="${role}"/></p:nvPr></p:nvSpPr><p:txBody>${paragraphs}</p:txBody></p:sp></p:spTree></p:cSld></p:sld>`;

const OPEN = "urn:oasis:names:tc:opendocument:xmlns";
const OPEN_BODIES = {
  text: (paragraph: string) => paragraph,
  spreadsheet: (paragraph: string) =>
    `<table:table table:name="S"><table:table-row><table:table-cell office:value-type="string">${paragraph}</table:table-cell></table:table-row></table:table>`,
  presentation: (paragraph: string) =>
    `<draw:page draw:name="p"><draw:frame><draw:text-box>${paragraph}</draw:text-box></draw:frame></draw:page>`,
};

export const openDocumentParts = (kind: keyof typeof OPEN_BODIES, text: string) => ({
  mimetype: `application/vnd.oasis.opendocument.${kind}`,
  "META-INF/manifest.xml": `<manifest:manifest xmlns:manifest="${OPEN}:manifest:1.0"><manifest:file-entry manifest:full-path="/" manifest:media-type="application/vnd.oasis.opendocument.${kind}"/></manifest:manifest>`,
  "content.xml": `<office:document-content xmlns:office="${OPEN}:office:1.0" xmlns:text="${OPEN}:text:1.0" xmlns:table="${OPEN}:table:1.0" xmlns:draw="${OPEN}:drawing:1.0"><office:body><office:${kind}>${OPEN_BODIES[kind](`<text:p>${text}</text:p>`)}</office:${kind}></office:body></office:document-content>`,
});

export const openDocumentOf = (kind: keyof typeof OPEN_BODIES, text: string) => zipOf(openDocumentParts(kind, text));

/** Of another program of that time, or a newer file with a password: only the name of its content counts. */
export function oldFileOf(...streams: string[]): Buffer {
  const file = utils.cfb_new();
  for (const stream of streams) utils.cfb_add(file, stream, Buffer.alloc(8));
  return write(file, { type: "buffer" }) as Buffer;
}

/** What holds for so many characters, in the numbers of the format. */
export type OldLook = [length: number, look?: Uint8Array];

/**
 * How a level of a list is numbered: small characters of the text stand for the numbers of levels. 4 means that all are
 * in digits, and 8 that the level goes on below the next paragraph of a higher one.
 */
export type OldLevel = [format: number, text: string, flags?: number];

/** Word 97, which old WPS texts are, too: the text, a table with its only piece, and pages with the looks of its parts. */
export function oldWordOf(
  text: string,
  looks: { characters?: OldLook[]; paragraphs?: OldLook[]; levels?: OldLevel[] } = {},
  /** The lengths of texts behind the body, and lists. Their places in the header come first. */
  more: {
    lengths?: [at: number, length: number][];
    lists?: [at: number, list: Buffer][];
    data?: Buffer;
    version?: number;
  } = {},
): Buffer {
  const START = 0x400;
  const content = Buffer.concat([Buffer.alloc(START), Buffer.from(text, "utf16le")]);
  const main = Buffer.concat([content, Buffer.alloc(-content.length & 511)]);
  const pieces = Buffer.alloc(21);
  pieces.writeUInt8(2, 0);
  pieces.writeUInt32LE(16, 1);
  pieces.writeUInt32LE(text.length, 9);
  pieces.writeUInt32LE(START, 15);
  const lists = [0, 1].map((index) =>
    Buffer.from(Uint32Array.of(START, main.length, main.length / 512 + index).buffer),
  );
  main.writeUInt16LE(0xa5ec, 0);
  main.writeUInt16LE(more.version ?? 193, 2);
  main.writeUInt16LE(0x1200, 0x0a);
  const { lengths = [], lists: others = [] } = more;
  main.writeUInt32LE(text.length - lengths.reduce((sum, [, length]) => sum + length, 0), 0x4c);
  for (const [at, length] of lengths) main.writeUInt32LE(length, at);
  let end = 0;
  const numbering = looks.levels ? oldListOf(looks.levels) : [Buffer.alloc(0), Buffer.alloc(0)];
  for (const [at, { length }] of [
    [0x1a2, pieces],
    [0xfa, lists[0]!],
    [0x102, lists[1]!],
    [0x2e2, numbering[0]!],
    [0x2ea, numbering[1]!],
    ...others,
  ] as const) {
    main.writeUInt32LE(end, at);
    main.writeUInt32LE(length, at + 4);
    end += length;
  }
  const pages = [lookPage(START, looks.characters ?? [], 1), lookPage(START, looks.paragraphs ?? [], 13)];
  const file = utils.cfb_new();
  utils.cfb_add(file, "WordDocument", Buffer.concat([main, ...pages]));
  utils.cfb_add(file, "1Table", Buffer.concat([pieces, ...lists, ...numbering, ...others.map(([, list]) => list)]));
  if (more.data) utils.cfb_add(file, "Data", more.data);
  return write(file, { type: "buffer" }) as Buffer;
}

/** A list of nine levels, and who uses it. */
function oldListOf(levels: readonly OldLevel[]): Buffer[] {
  const list = Buffer.alloc(30);
  list.writeUInt16LE(1, 0);
  const stored = Array.from({ length: 9 }, (_, index) => {
    const [format, text, flags = 0] = levels[index] ?? [0, ""];
    const level = Buffer.alloc(30);
    level.set([1, 0, 0, 0, format, flags]);
    level.writeUInt16LE(text.length, 28);
    return Buffer.concat([level, Buffer.from(text, "utf16le")]);
  });
  const uses = Buffer.alloc(24);
  uses.writeUInt32LE(1, 0);
  return [Buffer.concat([list, ...stored]), uses];
}

/** First the places where the looks begin, then where they are stored, which is at the page's end. */
function lookPage(start: number, runs: readonly OldLook[], entry: 1 | 13): Buffer {
  const page = Buffer.alloc(512);
  page.writeUInt8(runs.length, 511);
  let [place, free] = [start, 510];
  for (const [index, [length, look]] of runs.entries()) {
    page.writeUInt32LE(place, index * 4);
    place += length * 2;
    if (!look) continue;
    // Those of paragraphs begin with their length in pairs, and a style.
    const stored = entry === 1 ? [look.length, ...look] : [0, Math.ceil(look.length / 2) + 1, 0, 0, ...look];
    free -= stored.length + (stored.length % 2);
    page.set(stored, free);
    page.writeUInt8(free / 2, (runs.length + 1) * 4 + index * entry);
  }
  page.writeUInt32LE(place, runs.length * 4);
  return page;
}

/** Pages of lines, in a Chinese font that the file doesn't bring with it. */
export function pdfOf(pages: readonly (readonly string[])[]): Buffer {
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "",
    "<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>",
    "<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >> /FontDescriptor 5 0 R >>",
    "<< /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [-25 -254 1000 880] /ItalicAngle 0 /Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>",
  ];
  const places: number[] = [];
  for (const lines of pages) {
    const shown = lines.map((line) => `<${Buffer.from(line, "utf16le").swap16().toString("hex")}> Tj T*`).join("\n");
    const content = `BT /F1 12 Tf 14 TL 50 780 Td ${shown} ET`;
    objects.push(`<< /Length ${content.length} >>\nstream\n${content}\nendstream`);
    places.push(
      objects.push(
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Resources << /Font << /F1 3 0 R >> >> /Contents ${objects.length} 0 R >>`,
      ),
    );
  }
  objects[1] = `<< /Type /Pages /Kids [${places.map((place) => `${place} 0 R`).join(" ")}] /Count ${places.length} >>`;
  // Readers find the objects of a file without an index by themselves.
  const numbered = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`);
  return Buffer.from(`%PDF-1.4\n${numbered.join("")}trailer << /Root 1 0 R >>\n%%EOF`, "latin1");
}
