// Follows the groups of the Rich Text Format. Such files are ASCII with escapes. Other characters are written as bytes in the
// character set of the present font, or as Unicode with a substitute for older programs.
import { joinLines } from "./lines.ts";
import { RtfStory } from "./rtf-story.ts";
import { type Height, toSmallSigns, withSymbols } from "./word/signs.ts";

/** Groups that don't contain text of the document, or only a copy for older programs. */
const UNREAD = new Set(
  "fonttbl colortbl stylesheet info pict objdata themedata colorschememapping latentstyles datastore generator listtable listoverridetable rsidtbl mmathPr mmathPict wgrffmtfilter xmlnstbl sn shprslt nonshppict xe tc".split(
    " ",
  ),
);
/** Groups that older programs skip, but that contain others with text. */
const NEWER = new Set(["shpinst", "shppict", "formfield", "moMathPara"]);

const WORD_TEXTS: Record<string, string> = {
  par: "\n",
  line: "\n",
  sect: "\n",
  page: "\n",
  tab: "\t",
  nestcell: " ",
  pict: "[图片]",
  lquote: "‘",
  rquote: "’",
  ldblquote: "“",
  rdblquote: "”",
  endash: "–",
  emdash: "—",
  bullet: "•",
  /** The number of the page. */
  chpgn: "1",
};
const SYMBOL_TEXTS: Record<string, string> = { "~": "\u00a0", "-": "", _: "-", "*": "", "\n": "\n", "\r": "\n" };

const HEIGHTS: Record<string, Height | undefined> = {
  super: "superscript",
  sub: "subscript",
  nosupersub: undefined,
  plain: undefined,
};

/** By a font's `\fcharset`. For 0 and 1, the document's code page is used. Symbol fonts (2) have codes of their own. */
const CHARSET_ENCODINGS: Record<number, string> = {
  2: "",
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
  /\\u(?<unicode>-?\d+) ?|(?<bytes>(?:\\'[\da-f]{2})+)|(?<newer>\\\*\s*)?\\(?<word>[a-z]+)(?<number>-?\d+)? ?|\\(?<symbol>[^a-z])|(?<brace>[{}])|(?<text>[^\\{}]+)/giy;
/** One character of the substitute that follows a Unicode escape. */
const SUBSTITUTE = /\\'..|\\[{}\\]|[^{}]/sy;

/** Within each other. In deeper ones, nothing has a text of its own: each would be read once for every group around it. */
const MOST_GROUPS = 200;

/** What holds until the end of the present group. */
interface Group {
  /** Absent if nothing of the group is read. */
  story?: RtfStory;
  font: number;
  height?: Height;
  isDeleted: boolean;
  /** The number of characters that follow a Unicode escape for older programs. */
  substitute: number;
  /** The control words so far in the present text. */
  words: Map<string, number>;
  /** Absent if the group's text is a part of that around it. */
  end?: TextEnd;
}

type Words = ReadonlyMap<string, number>;
/** Gets the text of a group, and the control words in it with their last numbers. */
export type TextEnd = (text: string, words: Words) => void;

export class RtfReader {
  readonly #body = new RtfStory();
  /** The groups around the present place. The first is the whole file. */
  readonly #groups: Group[] = [{ story: this.#body, font: 0, isDeleted: false, substitute: 1, words: new Map() }];
  /**
   * Bytes that follow each other are decoded together: a Chinese character has two, of which the second may look like a
   * letter.
   */
  #bytes = "";
  #codePage: string | undefined;
  /** The raised or lowered text that was read last, if nothing has followed. */
  #small = "";
  readonly #fonts = new Map<number, { encoding?: string; name: string }>();
  readonly #endOf: (word: string, words: Words) => TextEnd | undefined;

  /** `endOf` returns a function if the group that begins with this word has a text of its own. */
  constructor(endOf: (word: string, words: Words) => TextEnd | undefined) {
    this.#endOf = endOf;
  }

  get #group(): Group {
    return this.#groups.at(-1)!;
  }

  /** `source` has one character for each byte of the file. Returns the text of its body. */
  read(source: string): string {
    TOKEN.lastIndex = 0;
    for (let match = TOKEN.exec(source); match; match = TOKEN.exec(source)) {
      const { unicode, bytes, newer, word, number, symbol, brace, text } = match.groups!;
      if (bytes) this.#addBytes(Buffer.from(bytes.replaceAll("\\'", ""), "hex").toString("latin1"));
      else if (text) this.#addBytes(text.replace(/[\r\n]/g, ""));
      else if (symbol && !Object.hasOwn(SYMBOL_TEXTS, symbol)) this.#addBytes(symbol);
      else {
        this.#decodeBytes();
        if (brace) this.#enterOrLeave(brace);
        else if (symbol) this.write(SYMBOL_TEXTS[symbol]!);
        else if (unicode) {
          this.#writeInFont(String.fromCharCode(Number(unicode)));
          TOKEN.lastIndex = this.#passSubstitute(source, TOKEN.lastIndex);
        } else if (word === "bin") TOKEN.lastIndex += Math.max(Number(number ?? 0), 0);
        else if (word) this.#obey(word, number === undefined ? undefined : Number(number), newer !== undefined);
      }
    }
    this.#decodeBytes();
    return this.#body.end();
  }

  write(text: string): void {
    if (!this.#group.isDeleted) this.#group.story?.add(text);
  }

  #enterOrLeave(brace: string): void {
    if (brace === "{") this.#groups.push({ ...this.#group, end: undefined });
    else if (this.#groups.length > 1) {
      const { story, end, words } = this.#groups.pop()!;
      if (story && !this.#group.isDeleted) end?.(joinLines(story.end()), words);
    }
  }

  #obey(word: string, number: number | undefined, isNewer: boolean): void {
    const group = this.#group;
    if (word === "f") group.font = number ?? 0;
    else if (Object.hasOwn(HEIGHTS, word)) group.height = number === 0 ? undefined : HEIGHTS[word];
    else if (word === "uc") group.substitute = Math.max(number ?? 1, 0);
    else if (word === "deleted") group.isDeleted = number !== 0;
    else if (word === "mac") this.#codePage = "macintosh";
    else if (word === "ansicpg") this.#codePage = encodingOfCodePage(number);
    // Only occurs in the table of fonts, where the font's name follows.
    else if (word === "fcharset") {
      const { font } = group;
      const encoding = CHARSET_ENCODINGS[number ?? 0];
      this.#readOwnText(group, (name) => this.#fonts.set(font, { encoding, name: name.replace(/;$/, "") }));
    }
    if (!group.story) return;
    if (Object.hasOwn(WORD_TEXTS, word)) this.write(WORD_TEXTS[word]!);
    else group.story.obey(word, number);
    const isAlone = !group.end && this.#groups.length < MOST_GROUPS;
    const end = isAlone ? this.#endOf(word, group.words) : undefined;
    if (end) this.#readOwnText(group, end);
    else if (UNREAD.has(word) || (isNewer && !NEWER.has(word))) group.story = undefined;
    group.words.set(word, number ?? 0);
  }

  #readOwnText(group: Group, end: TextEnd): void {
    group.story = new RtfStory();
    group.words = new Map(group.words);
    group.end = end;
  }

  #passSubstitute(source: string, from: number): number {
    let position = from;
    for (let passed = 0; passed < this.#group.substitute; passed++) {
      SUBSTITUTE.lastIndex = position;
      if (!SUBSTITUTE.test(source)) break;
      position = SUBSTITUTE.lastIndex;
    }
    return position;
  }

  #addBytes(bytes: string): void {
    if (this.#group.story) this.#bytes += bytes;
  }

  #decodeBytes(): void {
    if (this.#bytes === "") return;
    const encoding = this.#fonts.get(this.#group.font)?.encoding ?? this.#codePage;
    const bytes = Buffer.from(this.#bytes, "latin1");
    this.#bytes = "";
    this.#writeInFont(encoding ? new TextDecoder(encoding).decode(bytes) : bytes.toString("latin1"));
  }

  #writeInFont(text: string): void {
    const { font, height } = this.#group;
    const shown = withSymbols(text, this.#fonts.get(font)?.name);
    this.write(height ? toSmallSigns(shown, height, this.#small) : shown);
    this.#small = height ? this.#small + shown : "";
  }
}

function encodingOfCodePage(number = 0): string | undefined {
  return number >= 1250 && number <= 1258 ? `windows-${number}` : CODE_PAGE_ENCODINGS[number];
}
