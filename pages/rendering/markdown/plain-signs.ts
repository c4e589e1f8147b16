// Markdown takes signs for formatting that were meant as they stand: the stars of a calculation, the backslashes of a
// Windows path, the name in "[ERROR]: ECONNREFUSED". On their way through the parser, others stand in for them: characters
// that no text may hold, one for one, so that all places stay the same.
import { FULL_WIDTH_MARKS } from "@velmora/shared/utils/mention-tokens.ts";
import type { Nodes, PhrasingContent, Root } from "mdast";
import { changeProse } from "./prose.ts";
import { textNode } from "./text-nodes.ts";

const SIGNS = " \t\\*_~#>&<[|$-+=.):";
const FIRST = 0xfdd0;
const STAND_INS = /[\uFDD0-\uFDEF]/g;
const BLANKS = /([\uFDD0\uFDD1]+)/;
/** Stands for nothing. */
export const NOTHING = "\uFDEF";

/** With a stand-in for each sign that the pattern finds. */
export const hideSigns = (text: string, pattern: RegExp): string =>
  text.replace(pattern, (signs) =>
    Array.from(signs, (sign) => {
      const index = SIGNS.indexOf(sign);
      return index < 0 ? sign : String.fromCharCode(FIRST + index);
    }).join(""),
  );

export const showSigns = (text: string): string =>
  text.replace(STAND_INS, (standIn) => SIGNS.charAt(standIn.charCodeAt(0) - FIRST));

/** Puts the signs back. Blanks that were meant as they stand keep their width. */
export function remarkShowSigns() {
  return (tree: Root, file: { toString(): string }) => {
    if (/[\uFDD0-\uFDEF]/.test(file.toString())) showIn(tree);
  };
}

/** Whatever a node or what becomes of it may hold. */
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
  // What a formula is drawn from.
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
    // Behind a line break, the first text of an element would lose its blanks.
    return [index % 2 === 0 ? shown : { type: "emphasis", children: [textNode(""), shown], data }];
  });

/** "2*3*4", "(1+D2)*C2" */
const STARS = /(?<=[0-9)%]|[$A-Z]\d*)\*(?=[A-Za-z0-9($])|(?<=[A-Za-z0-9)%])\*(?=[0-9($])/g;
/** "a*b*c" is hardly meant as an italic letter. */
const STARS_OF_LETTERS = /(?<=[A-Za-z])\*(?=[A-Za-z])/g;
/** Between the marks of a sentence, there may be "总价=单价*数量*折扣". */
const CLAUSES = /[^\n，。；、,;]+/g;
const STARS_OF_WORDS = /(?<=[\p{L}\p{N})）])\*(?=[\p{L}\p{N}(（])/gu;
/** "src/**\/*.ts", "COUNT(*)" */
const GLOBS = /(?<=^|[\s/(（，、])\*{1,2}(?=\/|\.\w)|(?<=\()\*(?=\))/gm;
/** "__init__.py" */
const PYTHON_NAMES = /(?<![\w*])__[a-z][a-z0-9]+(?:_[a-z0-9]+)*__(?!\w)/g;
const IN_PATH = `[^\\s<>|"'\`\\0${FULL_WIDTH_MARKS}]`;
/** Where backslashes are doubled, the writer had Markdown in mind. A folder's name may hold blanks. */
const WINDOWS_PATHS = new RegExp(
  `(?<![\\w\\\\])(?:[A-Za-z]:|\\\\\\\\[\\w.-]+(?=\\\\[^\\\\\\s]))\\\\(?!\\\\)${IN_PATH}*` +
    `(?:(?: (?![\\\\:])(?:(?![\\\\:])${IN_PATH})+){1,3}\\\\${IN_PATH}*)*`,
  "g",
);
const MAY_HOLD_ONE = /[\p{L}\p{N})）%]\*[\p{L}\p{N}(（$]|\*\/|\*\.\w|\(\*\)|__[a-z]|:\\|\\\\\w|\]:/u;

/** For any Markdown. An editor can put emphasis on a part of a word. */
export function keepPlainSigns(text: string, isFromEditor = false): string {
  if (!MAY_HOLD_ONE.test(text)) return text;
  return changeProse(text, (prose) => {
    let kept = prose.replace(CLAUSES, (clause) => (/[=＝]/.test(clause) ? hideSigns(clause, STARS_OF_WORDS) : clause));
    const patterns = [STARS, GLOBS, PYTHON_NAMES, ...(isFromEditor ? [] : [STARS_OF_LETTERS])];
    for (const pattern of patterns) kept = hideSigns(kept, pattern);
    return kept.replace(WINDOWS_PATHS, (path) => hideSigns(path, /\\|[*_~](?=[\w.\\])/g));
  });
}
