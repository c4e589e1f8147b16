// Reads the parts of an Office file, which is a ZIP archive with XML files. They are read while they are unpacked, so
// that a reader can stop early. All unpacked bytes are counted, since the sizes in the archive may be wrong.
import { posix } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { SaxesParser } from "saxes";
import yauzl, { type Entry, type Options, type ZipFile } from "yauzl";

const MAX_UNPACKED_BYTES = 200 * 1024 * 1024;

/** The document is too large. No other reader is tried then. */
export class LimitError extends Error {}

export interface XmlElement {
  /** Without the prefix. */
  name: string;
  /** By their full names. */
  attributes: Record<string, string>;
  children: XmlElement[];
  text: string;
}

export class OfficePackage implements Disposable {
  readonly #zip: ZipFile;
  readonly #entries = new Map<string, Entry>();
  #unpacked = 0;

  private constructor(zip: ZipFile) {
    this.#zip = zip;
  }

  static async open(path: string): Promise<OfficePackage> {
    const options = { autoClose: false, lazyEntries: true, validateEntrySizes: false };
    const zip = await promisify<string, Options, ZipFile>(yauzl.open)(path, options);
    const opened = new OfficePackage(zip);
    await new Promise((resolve, reject) => {
      zip.on("entry", (entry: Entry) => {
        opened.#entries.set(entry.fileName, entry);
        zip.readEntry();
      });
      zip.on("end", resolve).on("error", reject).readEntry();
    });
    return opened;
  }

  [Symbol.dispose](): void {
    this.#zip.close();
  }

  get names(): string[] {
    return [...this.#entries.keys()];
  }

  has(part: string): boolean {
    return this.#entries.has(part);
  }

  /** For readers that unpack the whole file themselves. */
  async checkUnpackedSize(): Promise<void> {
    for (const entry of this.#entries.values()) for await (const _bytes of this.#unpack(entry));
  }

  /** Returns each element with one of these names as soon as it is complete. None if the part is missing. */
  async *elements(part: string, ...names: string[]): AsyncGenerator<XmlElement> {
    const entry = this.#entries.get(part);
    if (!entry) return;
    const open: XmlElement[] = [];
    const whole: XmlElement[] = [];
    const parser = new SaxesParser({ position: false, xmlns: false });
    const addText = (text: string) => {
      if (open.length > 0) open.at(-1)!.text += text;
    };
    parser.on("opentag", ({ name: fullName, attributes }) => {
      const name = fullName.slice(fullName.indexOf(":") + 1);
      if (open.length === 0 && !names.includes(name)) return;
      const element: XmlElement = { name, attributes, children: [], text: "" };
      open.at(-1)?.children.push(element);
      open.push(element);
    });
    parser.on("closetag", () => {
      const element = open.pop();
      if (element && open.length === 0) whole.push(element);
    });
    parser.on("text", addText);
    parser.on("cdata", addText);
    const decoder = new TextDecoder();
    for await (const bytes of this.#unpack(entry)) {
      parser.write(decoder.decode(bytes, { stream: true }));
      yield* whole.splice(0);
    }
    parser.close();
  }

  async allElements(part: string, ...names: string[]): Promise<XmlElement[]> {
    const found: XmlElement[] = [];
    for await (const element of this.elements(part, ...names)) found.push(element);
    return found;
  }

  /** The parts that this part refers to, by their ids. */
  async relationships(part: string): Promise<Map<string, string>> {
    const { dir, base } = posix.parse(part);
    const targets = new Map<string, string>();
    for await (const { attributes } of this.elements(`${dir}/_rels/${base}.rels`, "Relationship")) {
      const target = attributes.Target?.replaceAll("\\", "/");
      if (attributes.Id && target)
        targets.set(attributes.Id, target.startsWith("/") ? target.slice(1) : posix.join(dir, target));
    }
    return targets;
  }

  async *#unpack(entry: Entry): AsyncGenerator<Buffer> {
    const stream = await promisify<Entry, Readable>(this.#zip.openReadStream).call(this.#zip, entry);
    for await (const bytes of stream) {
      this.#unpacked += bytes.length;
      if (this.#unpacked > MAX_UNPACKED_BYTES) throw new LimitError("The document unpacks to too many bytes.");
      yield bytes;
    }
  }
}

/** In the order of the document. */
export function descendants(element: XmlElement, name: string): XmlElement[] {
  return element.children.flatMap((child) => [...(child.name === name ? [child] : []), ...descendants(child, name)]);
}

/** The whole text of a string, a cell or a paragraph. */
export function joinedText(element: XmlElement): string {
  return descendants(element, "t")
    .map(({ text }) => text)
    .join("");
}

/** The part that contains the sheet or slide. */
export function targetOf({ attributes }: XmlElement, relationships: Map<string, string>): string | undefined {
  return relationships.get(attributes["r:id"] ?? attributes.id ?? "");
}
