// Reads plain text from the Rich Text Format. Such files are ASCII with escapes. Other characters are written as bytes
// in the character set of the present font, or as Unicode with a substitute for older programs.
import { type CellEdge, type EdgedRow, showEdgedRows } from "./edged-rows.ts";

/** Groups that don't contain text of the document. */
const RTF_SKIP_DESTINATIONS = new Set(
  "fonttbl colortbl stylesheet info pict object themedata colorschememapping latentstyles datastore generator listtable listoverridetable rsidtbl mmathPr wgrffmtfilter xmlnstbl fldinst".split(
    " ",
  ),
);

/**
 * Stands for the tab after a cell until the text is complete. Other tabs at the ends of lines are removed, but these
 * keep the columns.
 */
const CELL_END = "\u0007";

const WORD_TEXTS: Record<string, string> = {
  par: "\n",
  line: "\n",
  sect: "\n",
  page: "\n",
  tab: "\t",
  nestcell: " ",
  lquote: "‘",
  rquote: "’",
  ldblquote: "“",
  rdblquote: "”",
  endash: "–",
  emdash: "—",
  bullet: "•",
};

/** By a font's `\fcharset`. For 0, 1 and 2, the document's code page is used. */
const CHARSET_ENCODINGS: Record<number, string> = {
  77: "macintosh",
  128: "shift_jis",
  129: "euc-kr",
  134: "gb18030",
  136: "big5",
  161: "windows-1253",
  162: "windows-1254",
  163: "windows-1258",
  177: "windows-1255",
  178: "windows-1256",
  186: "windows-1257",
  204: "windows-1251",
  222: "windows-874",
  238: "windows-1250",
};
/** By `\ansicpg`. Code pages from 1250 to 1258 have a rule of their own. */
const CODE_PAGE_ENCODINGS: Record<number, string> = {
  866: "ibm866",
  874: "windows-874",
  932: "shift_jis",
  936: "gb18030",
  949: "euc-kr",
  950: "big5",
  10000: "macintosh",
  54936: "gb18030",
  65001: "utf-8",
};

const TOKEN =
  /\\u(?<unicode>-?\d+) ?|\\'(?<hex>[\da-f]{2})|\\(?<word>[a-z]+)(?<number>-?\d+)? ?|\\(?<symbol>[{}\\*])|\\|(?<brace>[{}])|(?<text>[^\\{}]+)/giy;
/** One character of the substitute that follows a Unicode escape. */
const SUBSTITUTE = /\\'..|\\[{}\\]|[^{}]/sy;

/** `source` has one character for each byte of the file. */
export function parseRtf(source: string): string {
  return new RtfReader().read(source);
}

class RtfReader {
  #output = "";
  /**
   * Bytes that follow each other are decoded together: a Chinese character has two, of which the second may look like a
   * letter.
   */
  #bytes = "";
  #depth = 0;
  /** The depth of the group that is being skipped. */
  #skipDepth: number | undefined;
  #substituteLength = 1;
  #isInTable = false;
  /** The text of the cell that is being read. */
  #cell = "";
  /** The texts of the row that is being read, and where its cells end. */
  #texts: string[] = [];
  #cells: CellEdge[] = [];
  #isAbove = false;
  /** The finished rows of the table that is being read. */
  readonly #rows: EdgedRow[] = [];
  #codePage: string | undefined;
  #font = 0;
  /** The fonts of the outer groups. */
  readonly #outerFonts: number[] = [];
  readonly #fontEncodings = new Map<number, string>();

  read(source: string): string {
    TOKEN.lastIndex = 0;
    for (let match = TOKEN.exec(source); match; match = TOKEN.exec(source)) {
      const { unicode, hex, word, number, symbol, brace, text } = match.groups!;
      if (brace) this.#enterOrLeave(brace);
      else if (unicode) {
        this.#write(String.fromCharCode(Number(unicode)));
        TOKEN.lastIndex = this.#passSubstitute(source, TOKEN.lastIndex);
      } else if (word) this.#obey(word, number === undefined ? undefined : Number(number));
      else if (symbol === "*") this.#skip();
      else if (hex) this.#writeBytes(String.fromCharCode(Number.parseInt(hex, 16)));
      else this.#writeBytes(symbol ?? text?.replace(/[\r\n]/g, "") ?? "");
    }
    this.#decodeBytes();
    if (this.#texts.length > 0) this.#obeyTable("row");
    this.#endTable();
    return this.#output
      .replace(/[ \t]*\n[ \t]*/g, "\n")
      .replace(/\n{3,}/g, "\n\n")
      .replace(/[ \t]{2,}/g, " ")
      .replaceAll(CELL_END, "\t")
      .replace(/^\n+|\s+$/g, "");
  }

  #enterOrLeave(brace: string): void {
    if (brace === "{") {
      this.#depth++;
      this.#outerFonts.push(this.#font);
      return;
    }
    this.#depth--;
    this.#switchFont(this.#outerFonts.pop() ?? this.#font);
    if (this.#skipDepth !== undefined && this.#depth < this.#skipDepth) this.#skipDepth = undefined;
  }

  #obey(word: string, number: number | undefined): void {
    // Each paragraph states again whether it is in a table.
    if (word === "intbl" || word === "pard") this.#enterTable(word === "intbl");
    else if (word === "uc") this.#substituteLength = Math.max(number ?? 1, 0);
    else if (word === "ansicpg") this.#codePage = encodingOfCodePage(number);
    else if (word === "f" && number !== undefined) this.#switchFont(number);
    // Only occurs in the table of fonts.
    else if (word === "fcharset") this.#fontEncodings.set(this.#font, CHARSET_ENCODINGS[number ?? 0] ?? "");
    else if (RTF_SKIP_DESTINATIONS.has(word)) this.#skip();
    else if (Object.hasOwn(WORD_TEXTS, word)) this.#write(WORD_TEXTS[word]!);
    // Tables inside of cells describe their rows in groups that are skipped.
    else if (this.#skipDepth === undefined) this.#obeyTable(word, number);
  }

  /** The places of the cells are described before each row, and often again at its end. */
  #obeyTable(word: string, number = 0): void {
    if (word === "trowd") {
      this.#cells = [];
      if (this.#texts.length > 0) return;
      // A text after the last row ends the table.
      if (this.#cell) this.#endTable();
      this.#enterTable(true);
    } else if (word === "clvmrg") this.#isAbove = true;
    else if (word === "cellx") {
      this.#cells.push({ right: number, isAbove: this.#isAbove });
      this.#isAbove = false;
    } else if (word === "cell") this.#endCell();
    else if (word === "row") {
      this.#decodeBytes();
      if (this.#cell.trim()) this.#endCell();
      this.#rows.push({ texts: this.#texts, cells: this.#cells });
      this.#texts = [];
    }
  }

  #enterTable(isInside: boolean): void {
    if (isInside !== this.#isInTable) this.#decodeBytes();
    this.#isInTable = isInside;
  }

  #endCell(): void {
    this.#decodeBytes();
    this.#texts.push(this.#cell.replaceAll("\t", " "));
    this.#cell = "";
  }

  #endTable(): void {
    for (const row of showEdgedRows(this.#rows.splice(0))) this.#output += `${row.replaceAll("\t", CELL_END)}\n`;
    this.#output += this.#cell;
    this.#cell = "";
  }

  /** All text is added here. A footnote in a cell claims to be outside of the table, but still belongs to the cell. */
  #add(text: string): void {
    if (this.#isInTable || this.#cell || this.#texts.length > 0) this.#cell += text;
    else {
      this.#endTable();
      this.#output += text;
    }
  }

  #skip(): void {
    this.#skipDepth ??= this.#depth;
  }

  #passSubstitute(source: string, from: number): number {
    let position = from;
    for (let passed = 0; passed < this.#substituteLength; passed++) {
      SUBSTITUTE.lastIndex = position;
      if (!SUBSTITUTE.test(source)) break;
      position = SUBSTITUTE.lastIndex;
    }
    return position;
  }

  #switchFont(font: number): void {
    if (font === this.#font) return;
    this.#decodeBytes();
    this.#font = font;
  }

  #write(text: string): void {
    if (this.#skipDepth !== undefined) return;
    this.#decodeBytes();
    this.#add(text);
  }

  #writeBytes(bytes: string): void {
    if (this.#skipDepth === undefined) this.#bytes += bytes;
  }

  #decodeBytes(): void {
    if (this.#bytes === "") return;
    const encoding = this.#fontEncodings.get(this.#font) || this.#codePage;
    const bytes = Buffer.from(this.#bytes, "latin1");
    this.#bytes = "";
    this.#add(encoding ? new TextDecoder(encoding).decode(bytes) : bytes.toString("latin1"));
  }
}

function encodingOfCodePage(number = 0): string | undefined {
  return number >= 1250 && number <= 1258 ? `windows-${number}` : CODE_PAGE_ENCODINGS[number];
}
