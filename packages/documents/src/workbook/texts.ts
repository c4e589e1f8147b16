// The texts that a workbook's cells share, each with a number.
import { SaxesParser } from "saxes";
import type { OfficeFile } from "../office-file.ts";
import { NAMESPACES } from "../xml.ts";
import { escapeXml } from "./cells.ts";

const TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml.sharedStrings+xml";

const ITEM = /<(?:\w+:)?si(?:\s[^>]*?)?(?:\/>|>[\s\S]*?<\/(?:\w+:)?si>)/g;

export class SharedTexts {
  readonly #file: OfficeFile;
  readonly #part: string | undefined;
  readonly #texts: string[];
  readonly #numbers = new Map<string, number>();
  readonly #added: string[] = [];

  constructor(file: OfficeFile) {
    this.#file = file;
    this.#part = file.relations(file.main).find(({ kind }) => kind === "sharedStrings")?.target;
    this.#texts = this.#part ? readTexts(file.text(this.#part)) : [];
  }

  get(number: number): string {
    return this.#texts[number] ?? "";
  }

  /** New texts only: an old one may have looks of its own inside. */
  add(text: string): number {
    const known = this.#numbers.get(text);
    if (known !== undefined) return known;
    const number = this.#texts.push(text) - 1;
    this.#numbers.set(text, number);
    this.#added.push(text);
    return number;
  }

  /** `unused` are the numbers of texts that are no longer in any cell. What somebody has masked isn't left in the file. */
  save(unused: ReadonlySet<number>): void {
    if (this.#added.length === 0 && unused.size === 0) return;
    const part = this.#part ?? this.#create();
    const xml = this.#file.text(part);
    const prefix = /<((?:\w+:)?)sst\b/.exec(xml)?.[1] ?? "";
    const items = this.#added.map((text) => {
      const item = `<${prefix}t xml:space="preserve">${escapeXml(text)}</${prefix}t>`;
      return `<${prefix}si>${item}</${prefix}si>`;
    });
    // Its two counts may be left out, and would be wrong now. An empty list may have no end tag.
    const open = xml.replace(/<(?:\w+:)?sst\b[^>]*>/, (tag) =>
      tag.replace(/\s(count|uniqueCount)="\d*"/g, "").replace(/\s*\/>$/, `></${prefix}sst>`),
    );
    const end = open.lastIndexOf("</");
    const all = open.slice(0, end) + items.join("") + open.slice(end);
    let number = 0;
    const forget = (item: string) => (unused.has(number++) ? `<${prefix}si><${prefix}t/></${prefix}si>` : item);
    this.#file.write(part, unused.size > 0 ? all.replace(ITEM, forget) : all);
  }

  #create(): string {
    const part = "xl/sharedStrings.xml";
    this.#file.create(part, `<sst xmlns="${NAMESPACES.x}"></sst>`, TYPE);
    this.#file.relate(this.#file.main, "sharedStrings", part);
    return part;
  }
}

function readTexts(xml: string): string[] {
  const reader = new TextReader();
  reader.write(xml);
  reader.close();
  return reader.texts;
}

/** Reads the list of texts while its XML comes in. */
export class TextReader {
  readonly texts: string[] = [];
  readonly #parser = new SaxesParser();

  constructor() {
    let text = "";
    let isText = false;
    /** Readings of Japanese characters stand beside the text. */
    let isReading = false;
    this.#parser.on("opentag", ({ name }) => {
      const local = name.replace(/^.*:/, "");
      if (local === "si") text = "";
      if (local === "rPh") isReading = true;
      isText = local === "t" && !isReading;
    });
    this.#parser.on("text", (piece) => {
      if (isText) text += piece;
    });
    this.#parser.on("closetag", ({ name }) => {
      const local = name.replace(/^.*:/, "");
      if (local === "si") this.texts.push(decodeEscapes(text));
      if (local === "rPh") isReading = false;
      isText = false;
    });
  }

  write(xml: string): void {
    this.#parser.write(xml);
  }

  close(): void {
    this.#parser.close();
  }
}

/** Excel writes some control characters as "_x000D_". */
export function decodeEscapes(text: string): string {
  return text.replace(/_x([0-9A-F]{4})_/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
}

/** For attributes, which would lose the ends of lines. */
export function encodeEscapes(text: string): string {
  return text.replace(/[\n\r\t]/g, (sign) => `_x000${sign.charCodeAt(0).toString(16).toUpperCase()}_`);
}
