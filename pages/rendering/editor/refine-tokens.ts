// Changes the parser's tokens before they are converted to the editor's HTML.
import { isOwnNumber } from "@velmora/shared/utils/list-numbers.ts";
import type { MarkdownIt, StateCore, Token } from "markdown-it";
import { parseImageWidth } from "../html-to-markdown.ts";
import { linkTarget } from "../markdown-escapes.ts";
import type { ReadOptions } from "./markdown-to-editor-html.ts";

export function refineTokens({ core: { ruler } }: MarkdownIt): void {
  // Definitions of links are removed here instead, once it is known which of them are used.
  ruler.disable("strip_references");
  ruler.before("inline", "numbers", keepNumbers);
  ruler.before("inline", "tasks", markTasks);
  ruler.before("inline", "indents", keepIndents);
  ruler.before("inline", "surplus_cells", keepSurplusCells);
  ruler.before("text_join", "emoji", ({ tokens }) => {
    for (const { children } of tokens) replaceEmoji(children ?? []);
  });
  ruler.push("definitions", keepUnusedDefinitions);
  ruler.push("lines", refineLines);
}

const VALUE = '"[^"<>]*"';
const IMAGE_TAG = new RegExp(`^<img src=${VALUE} alt=${VALUE} width="([1-9]\\d*)"(?: title=${VALUE})?>$`);
const VIDEO_TAG = new RegExp(`^<video controls src=${VALUE}(?: poster=${VALUE})?(?: title=${VALUE})?></video>$`);

/**
 * Whether a tag looks exactly like those that this program writes, so that the editor's node contains all of its
 * attributes.
 */
export function isWrittenMediaTag(html: string): boolean {
  return VIDEO_TAG.test(html) || parseImageWidth(IMAGE_TAG.exec(html)?.[1]) !== undefined;
}

/** The parser removes the blanks at the beginning of a paragraph. */
function keepIndents({ tokens, src, env }: StateCore): void {
  if (!(env as ReadOptions).keepsLineBreaks) return;
  const lines = src.split("\n");
  tokens.forEach(({ type, level, map }, index) => {
    if (type !== "paragraph_open" || level > 0) return;
    tokens[index + 1]!.content = /^\s*/.exec(lines[map![0]]!)![0] + tokens[index + 1]!.content;
  });
}

/** Markdown counts a list on from its first number, but the next ones may be meant as they stand. */
function keepNumbers({ tokens }: StateCore): void {
  const lists: number[] = [];
  for (const token of tokens) {
    if (token.type.endsWith("_list_open")) lists.push(Number.NaN);
    if (token.type.endsWith("_list_close")) lists.pop();
    if (token.type !== "list_item_open") continue;
    const number = Number.parseInt(token.info, 10);
    if (isOwnNumber(number, lists.pop()!)) token.attrSet("value", String(number));
    lists.push(number);
  }
}

/** Looks at the original text, because an escaped "\[ ]" isn't a checkbox, and neither is a link. */
function markTasks({ tokens }: StateCore): void {
  const lists: { token: Token; items: number; tasks: number }[] = [];
  tokens.forEach((token, index) => {
    if (token.type.endsWith("_list_open")) lists.push({ token, items: 0, tasks: 0 });
    if (token.type.endsWith("_list_close")) {
      const { token: list, items, tasks } = lists.pop()!;
      if (tasks > 0) list.attrSet("data-type", tasks === items && list.tag === "ul" ? "taskList" : "mixedList");
    }
    if (token.type !== "list_item_open") return;
    lists.at(-1)!.items++;
    const line = tokens[index + 1]?.type === "paragraph_open" ? tokens[index + 2] : undefined;
    const box = /^\s*\[([ xX])\](?![([])\s*/.exec(line?.content ?? "");
    if (!line || !box) return;
    lists.at(-1)!.tasks++;
    line.content = line.content.slice(box[0].length);
    token.attrSet("data-type", "taskItem");
    token.attrSet("data-checked", String(box[1] !== " "));
  });
}

/**
 * The parser drops the cells of a row that are outside of the table's columns. Usually a "|" in such a row was meant as
 * text, so these cells are added to the last one.
 */
function keepSurplusCells({ tokens, src }: StateCore): void {
  let lines: string[] | undefined;
  tokens.forEach((token, index) => {
    if (token.type !== "tr_open" || !token.map) return;
    lines ??= src.split("\n");
    let columns = 0;
    while (tokens[index + 1 + columns * 3]!.type === "td_open") columns++;
    const cells = lines[token.map[0]]!.replace(/^[\s>]*\|?/, "").split(/(?<!\\)\|/);
    if (columns === 0 || !cells.slice(columns).join("").trim()) return;
    const rest = cells.slice(columns - 1).join("|");
    tokens[index + columns * 3 - 1]!.content = rest
      .replace(/(?<!\\)\|\s*$/, "")
      .replaceAll("\\|", "|")
      .trim();
  });
}

const EMOJI = new Map(
  Object.entries({
    "+1": "👍",
    "-1": "👎",
    clap: "👏",
    confused: "😕",
    cry: "😢",
    heart: "❤\uFE0F",
    joy: "😂",
    laugh: "😆",
    ok_hand: "👌",
    rocket: "🚀",
    smile: "😄",
    sob: "😭",
    tada: "🎉",
    thinking: "🤔",
    thumbsup: "👍",
    thumbsdown: "👎",
    warning: "⚠\uFE0F",
  }),
);

export function replaceEmojiCodes(text: string): string {
  return text.replace(/:([\w+-]+):/g, (code, name: string) => EMOJI.get(name) ?? code);
}

function replaceEmoji(pieces: Token[]): void {
  pieces.forEach((piece, index) => {
    const isAddress = pieces[index - 1]?.type === "link_open" && pieces[index - 1]!.info === "auto";
    if (piece.type === "text" && !isAddress) piece.content = replaceEmojiCodes(piece.content);
  });
}

/** Definitions that are used become part of their links, and are only kept if a raw block needs them too. */
function keepUnusedDefinitions(state: StateCore): void {
  const { tokens, md } = state;
  if (!tokens.some(({ type }) => type === "reference_definition")) return;
  const used = new Set(tokens.flatMap(({ children }) => children ?? []).map(({ meta }) => meta?.label));
  const rawTexts = tokens.filter(({ type }) => type === "details" || type === "footnote").map(({ content }) => content);
  const rawText = md.utils.normalizeReference(rawTexts.join("\n"));
  const lines = state.src.split("\n");
  const kept: Token[] = [];
  for (const token of tokens) {
    if (token.type !== "reference_definition") {
      kept.push(token);
      continue;
    }
    const label = token.meta?.label;
    if (used.has(label) && !rawText.includes(`[${label}]`)) continue;
    // Removes the marks of the surrounding quotes and lists.
    const text = lines
      .slice(...token.map!)
      .map((line, index) => line.replace(index === 0 ? /^[^[]*/ : token.level > 0 ? /^[\s>]*/ : /^/, ""))
      .join("\n");
    const previous = kept.at(-1);
    if (previous?.type === "definitions") {
      previous.content += `\n${text}`;
      previous.map = [previous.map![0], token.map![1]];
    } else kept.push(Object.assign(token, { type: "definitions", content: text, hidden: false }));
  }
  state.tokens = kept;
}

function refineLines(state: StateCore): void {
  const { tokens } = state;
  tokens.forEach((line, index) => {
    if (line.type !== "inline") return;
    const [opening, closing, pieces] = [tokens[index - 1]!, tokens[index + 1]!, line.children ?? []];
    const isParagraph = opening.type === "paragraph_open";
    readOwnTags(pieces, isParagraph);
    keepOddLinks(pieces);
    if (isParagraph) {
      // The editor needs a paragraph in every list item, but not around a picture that stands alone.
      const isInTask = tokens[index - 2]?.attrGet("data-type") === "taskItem";
      opening.hidden = closing.hidden = pieces.length === 1 && pieces[0]!.type === "image" && !isInTask;
    } else if (/^t[hd]$/.test(opening.tag)) {
      const html = (content: string) => Object.assign(new state.Token("editor_html", "", 0), { content });
      line.children = [html("<p>"), ...pieces, html("</p>")];
    }
  });
}

/**
 * Reads the HTML tags that this program writes where Markdown has no syntax, such as line breaks in headings and cells.
 */
function readOwnTags(pieces: Token[], isParagraph: boolean): void {
  let underline: Token | undefined;
  for (const piece of pieces) {
    if (piece.type !== "html_inline") continue;
    if (piece.content === "<u>") underline = piece;
    else if (piece.content === "</u>" && underline) {
      underline.type = piece.type = "editor_html";
      underline = undefined;
    } else if (isWrittenMediaTag(piece.content) || (piece.content === "<br>" && !isParagraph)) {
      piece.type = "editor_html";
    }
  }
}

/**
 * The editor can't represent a link without a text or an address, so its brackets become invisible raw nodes. A link to
 * a data address becomes text.
 */
function keepOddLinks(pieces: Token[]): void {
  pieces.forEach((opening, index) => {
    if (opening.type !== "link_open") return;
    const address = String(opening.attrGet("href"));
    const isData = /^\s*data:/i.test(address);
    if (address && !isData && pieces[index + 1]?.type !== "link_close") return;
    const closing = pieces.find((piece, at) => at > index && piece.type === "link_close")!;
    const target = isData ? address : linkTarget(address, String(opening.attrGet("title") ?? ""));
    const type = isData ? "text" : "html_inline";
    Object.assign(opening, { type, content: "[" });
    Object.assign(closing, { type, content: `](${target})` });
  });
}
