// Some characters look like Markdown but are meant literally: the asterisks of a calculation, the backslashes of a
// Windows path, the brackets in "[ERROR]: ECONNREFUSED". While the text is parsed, each is replaced by a character that
// never occurs in texts. The length stays the same, so positions don't change.
import { FULL_WIDTH_MARKS } from "@velmora/shared/utils/mention-tokens.ts";
import type { Nodes, PhrasingContent, Root } from "mdast";
import { changeProse } from "./prose.ts";
import { textNode } from "./text-nodes.ts";

const SIGNS = " \t\\*_~#>&<[|$-+=.):";
const FIRST = 0xfdd0;
const STAND_INS = /[\uFDD0-\uFDEF]/g;
const BLANKS = /([\uFDD0\uFDD1]+)/;
/** A replacement character that stands for nothing, and is removed after parsing. */
export const NOTHING = "\uFDEF";

/** Replaces the characters that the pattern matches. */
export const hideSigns = (text: string, pattern: RegExp): string =>
  text.replace(pattern, (signs) =>
    Array.from(signs, (sign) => {
      const index = SIGNS.indexOf(sign);
      return index < 0 ? sign : String.fromCharCode(FIRST + index);
    }).join(""),
  );

export const showSigns = (text: string): string =>
  text.replace(STAND_INS, (standIn) => SIGNS.charAt(standIn.charCodeAt(0) - FIRST));

/** Restores the replaced characters. Blanks keep their width. */
export function remarkShowSigns() {
  return (tree: Root, file: { toString(): string }) => {
    if (/[\uFDD0-\uFDEF]/.test(file.toString())) showIn(tree);
  };
}

/** All texts that a node, or the element for it, may contain. */
interface Texts {
  value?: string;
  url?: string;
  alt?: string | null;
  title?: string | null;
  data?: { hChildren?: DrawnTexts[] };
}

interface DrawnTexts extends Texts {
  children?: DrawnTexts[];
}

function showIn(node: Nodes): void {
  showTexts(node as Texts);
  if (!("children" in node)) return;
  const children = node.children.flatMap((child): Nodes[] => {
    if (child.type === "text") return splitBlanks(child.value);
    showIn(child);
    return [child];
  });
  node.children = children as typeof node.children;
}

function showTexts(texts: Texts): void {
  for (const key of ["value", "url", "alt", "title"] as const) {
    if (texts[key]) texts[key] = showSigns(texts[key]);
  }
  // The text from which a formula is rendered.
  texts.data?.hChildren?.forEach(showDrawn);
}

function showDrawn(texts: DrawnTexts): void {
  showTexts(texts);
  texts.children?.forEach(showDrawn);
}

const splitBlanks = (text: string): PhrasingContent[] =>
  text.split(BLANKS).flatMap((piece, index): PhrasingContent[] => {
    if (!piece) return [];
    const shown = textNode(showSigns(piece));
    const data = { hName: "span", hProperties: { className: ["whitespace-pre-wrap"] } };
    // After a line break, the blanks at the start of an element's text would be lost, so they are put into their own
    // element.
    return [index % 2 === 0 ? shown : { type: "emphasis", children: [textNode(""), shown], data }];
  });

/** Calculations such as "2*3*4" and "(1+D2)*C2". */
const STARS = /(?<=[0-9)%]|[$A-Z]\d*)\*(?=[A-Za-z0-9($])|(?<=[A-Za-z0-9)%])\*(?=[0-9($])/g;
/** In "a*b*c", the "b" is hardly meant to be italic. */
const STARS_OF_LETTERS = /(?<=[A-Za-z])\*(?=[A-Za-z])/g;
/** Between two measures, an asterisk means "times", as in "长*宽*高", "基数*系数" and "60厘米*40厘米". */
const STARS_OF_MEASURES =
  /(?<=[长宽高厚深底价量数率额费度积重薪扣])\*(?=[长宽高厚深底]|\p{Script=Han}{1,3}[价量数率额费度积重薪扣])|(?<=\d\p{Script=Han}{1,2})\*(?=\d)/gu;
/** Hidden digits, as in "138****8000". */
const MASKS = /(?<=\d)\*{3,}(?=[A-Za-z0-9@])|(?<=[A-Za-z])\*{3,}(?=[0-9@])/g;
/** Powers, as in "x**2+y**2". */
const POWERS = /(?<=(?<![A-Za-z*])[A-Za-z)])\*\*(?=\d+(?![\d*]))/g;
/** Where a name can begin that is partly hidden, as in "张*三和李*、王**". */
const SURNAMES =
  "王李张刘陈杨赵黄周吴徐孙胡朱林何郭罗梁宋郑谢韩唐冯董程曹袁邓许傅沈曾彭吕苏卢蒋蔡贾丁魏薛叶潘杜戴夏钟汪田姜范姚谭廖邹熊陆郝崔邱秦顾侯邵孟段雷钱汤尹黎贺赖龚";
const SURNAME = `(?:^|[^\\p{Script=Han}*]|[和与及给])[${SURNAMES}]`;
const HIDDEN_NAMES = new RegExp(
  `(?<=${SURNAME})\\*(?!\\*)(?=\\p{Script=Han}?(?:$|[^\\p{Script=Han}*]|[和与及]|先生|女士))`,
  "gmu",
);
/** All double asterisks of the line must follow a surname, since others make words bold. */
const LINES_OF_HIDDEN_NAMES = new RegExp(`^[^*\\n]*(?:(?<=${SURNAME})\\*\\*(?!\\*)[^*\\n]*)+$`, "gmu");
/** Names such as "A*算法", and faces such as "^_^". */
const STARS_OF_NAMES = /(?<=(?<![A-Za-z])[A-Z])\*(?=\p{Script=Han})|(?<=[\^-])_(?=[\^-])/gu;
/** The text between punctuation marks, which may be a formula such as "总价=单价*数量*折扣". */
const CLAUSES = /[^\n，。；、,;]+/g;
const FORMULA = /[=＝]|[\p{L}\p{N})）]\+[\p{L}\p{N}(（]/u;
const STARS_OF_WORDS = /(?<=[\p{L}\p{N})）])\*(?=[\p{L}\p{N}(（])/gu;
/** File patterns such as "src/**\/*.ts", and "COUNT(*)". */
const GLOBS = /(?<=^|[\s/(（，、])\*{1,2}(?=\/|\.\w)|(?<=\()\*(?=\))/gm;
/** Names such as "__init__.py". */
const PYTHON_NAMES = /(?<![\w*])__[a-z][a-z0-9]+(?:_[a-z0-9]+)*__(?!\w)/g;
/** The numbered blanks of an exam, as in "He __11__ to school", but no bold year. */
const NUMBERED_BLANKS = /(?<!\w)__+\d{1,3}__+(?!\w)/g;
const IN_PATH = `[^\\s<>|"'\`\\0${FULL_WIDTH_MARKS}]`;
const SHARE = "\\\\\\\\[\\w.-]+";
/**
 * The beginning of a path. An escaped path has the same signs as a share in its middle, such as "资料\\a\_b", but an escape
 * only before a punctuation mark.
 */
const DRIVE_OR_SHARE = `(?:[A-Za-z]:|(?<![^\\s(（:：“"])${SHARE}(?=\\\\[^\\\\\\s])|${SHARE}(?=\\\\[^\\s!-/:-@[-\`{-~]))`;
/** If the first backslash is doubled, the path is already escaped. Names of folders may contain blanks. */
const WINDOWS_PATHS = new RegExp(
  `(?<![\\w\\\\]|\\b[A-Za-z]:)${DRIVE_OR_SHARE}\\\\(?!\\\\)${IN_PATH}*` +
    `(?:(?: (?![\\\\:])(?:(?![\\\\:])${IN_PATH})+){1,3}\\\\${IN_PATH}*)*`,
  "g",
);
/** Two backslashes within a path are an escaped one, as most programs write it before a dot. */
const SIGNS_OF_PATH = /^\\\\|(?<!\\)\\(?!\\)|(?<!\\\\)[*_~](?=[\w.\\])/g;
const MAY_HOLD_HIDDEN_NAME = new RegExp(`[${SURNAMES}]\\*`);
const MAY_HOLD_ONE =
  /\*{3}|[A-Za-z)]\*\*\d|[\^-]_|[\p{L}\p{N})）%]\*[\p{L}\p{N}(（$]|\*\/|\*\.\w|\(\*\)|__[a-z\d]|:\\|\\\\\w|\]:/u;

/** Keeps these characters in any Markdown. In text from an editor, emphasis on a part of a word is allowed. */
export function keepPlainSigns(text: string, isFromEditor = false): string {
  if (!MAY_HOLD_ONE.test(text) && !MAY_HOLD_HIDDEN_NAME.test(text)) return text;
  return changeProse(text, (prose) => {
    let kept = prose.replace(CLAUSES, (clause) => (FORMULA.test(clause) ? hideSigns(clause, STARS_OF_WORDS) : clause));
    const patterns = [
      ...[MASKS, HIDDEN_NAMES, POWERS, STARS, STARS_OF_MEASURES, STARS_OF_NAMES, GLOBS, PYTHON_NAMES, NUMBERED_BLANKS],
      ...(isFromEditor ? [] : [STARS_OF_LETTERS]),
    ];
    for (const pattern of patterns) kept = hideSigns(kept, pattern);
    kept = kept.replace(LINES_OF_HIDDEN_NAMES, (line) => hideSigns(line, /\*/g));
    return keepPaths(kept);
  });
}

/** Keeps the signs of Windows paths. */
export const keepPaths = (text: string): string =>
  text.replace(WINDOWS_PATHS, (path) => hideSigns(path, SIGNS_OF_PATH));
