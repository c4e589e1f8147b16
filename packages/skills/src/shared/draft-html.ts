// HTML in a draft. Models write it for what Markdown lacks, such as a line at the right margin. Documents can't take its
// looks over, but they need its words: the tags go, and all else is read as Markdown.
import type { Html, Nodes, PhrasingContent, Root } from "mdast";
import { Problem } from "./commands.ts";
import { textWidth } from "./text-width.ts";

const names = (list: string) => new Set(list.split(" "));
const WORDS = names(
  "a abbr b bdi bdo big br cite code del dfn em font i input ins kbd label mark q rp rt ruby s samp small span strike strong sub sup time tt u var wbr",
);
const BLOCKS = names(
  "address article aside blockquote body center dd details dialog div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5 h6 header hr legend li main menu nav ol p pre section summary ul",
);
const TABLES = names("table caption colgroup col thead tbody tfoot tr th td");
const PICTURES = names("img svg picture video iframe canvas object embed");
/** Tags that need no end. */
const COMPLETE = names("br hr input wbr p li dd dt");

const TAG = /^<(\/?)([a-z][a-z\d]*)(\s[\s\S]*?)?\/?>$/i;
const COMMENT = /^<!--(?:(?!-->)[\s\S])*-->$/;
const WHOLE_PAGE = /^\s*(?:<\?xml[^>]*>\s*)?(?:<!--(?:(?!-->)[\s\S])*-->\s*)*<(?:!doctype\s+html|html)\b/i;
/** Stands before what would begin a block, so that it counts as a part of a text. No draft contains this character. */
export const GUARD = "\ufdd0";
/** With the blank that was added to "##一、概述", which may be a comment in code. */
const GUARDS = /(?<=^#+) \ufdd0|\ufdd0/gm;

/** Stands for a tag that parts paragraphs. A heading of level `depth` may follow. */
interface Cut {
  type: "cut";
  depth: number;
}

/** Without them, 10<sup>8</sup> would become 108. */
const SMALL_SIGNS: Record<string, string> = { "<sup>": "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻", "<sub>": "₀₁₂₃₄₅₆₇₈₉₊₋" };

type HasEnd = (name: string) => boolean;

/** `parse` reads Markdown. Of HTML, only comments are left. */
export function parseWithHtml(given: string, parse: (source: string) => Root): Root {
  if (WHOLE_PAGE.test(given)) {
    throw new Problem(
      "草稿要用 Markdown 写，这里是一个 HTML 页面。要照页面的样子生成 PDF，先把它存成 .html 文件，再用 pdf 技能：pdf new 页面.html 输出.pdf。",
    );
  }
  let source = given;
  let root = parse(source);
  for (;;) {
    const pieces = blocksOfHtml(root);
    if (pieces.length === 0) break;
    for (const { position } of pieces.reverse()) {
      const [start, end] = [position!.start.offset!, position!.end.offset!];
      source =
        source.slice(0, start) + openUp(source.slice(start, end), position!.start.column === 1) + source.slice(end);
    }
    root = parse(source);
  }
  const [content] = takeWords(root, (name) => new RegExp(`</${name}\\s*>`, "i").test(given));
  return content as Root;
}

/** In Markdown, all lines from such a tag up to the next empty one are HTML. */
function blocksOfHtml(node: Nodes): Html[] {
  if (node.type === "html") return isComment(node) ? [] : [node];
  if (!("children" in node) || node.type === "paragraph" || node.type === "heading" || node.type === "table") return [];
  return (node.children as Nodes[]).flatMap(blocksOfHtml);
}

/** Makes the same text Markdown. */
function openUp(html: string, beginsLine: boolean): string {
  if (html.startsWith("<!--")) {
    const end = html.indexOf("-->") + 3;
    if (end < 3)
      throw new Problem(
        `注释“${html.slice(0, 20).split("\n")[0]}…”没有结束，后面的内容都会丢失。在注释的末尾加上 -->。`,
      );
    return `${html.slice(0, end)}\n${html.slice(end).trimStart()}`;
  }
  const words = html.replace(/<(style|script)\b[\s\S]*?<\/\1\s*>/gi, "");
  return words.replace(/(^|\n)([ \t>]*)<(?!!--)(\/?)(\w*)/g, (_, start, indent: string, end, name: string) => {
    // Otherwise, what follows a list would belong to its last item. Further to the right, it would become code.
    const isApart = (start || beginsLine) && /^ {0,3}$/.test(indent) && BLOCKS.has(name.toLowerCase());
    return `${start}${isApart ? "\n" : ""}${indent}${GUARD}<${end}${name}`;
  });
}

const isComment = ({ value }: Html) => COMMENT.test(value.trim());

function takeWords(node: Nodes, hasEnd: HasEnd): (Nodes | Cut)[] {
  if ("value" in node) node.value = node.value.replace(GUARDS, "");
  if (node.type === "html" && !isComment(node)) return [readTag(node.value, hasEnd)].flat();
  if (!("children" in node)) return [node];
  const old = node.children as Nodes[];
  for (const [index, child] of old.entries()) {
    const signs = child.type === "html" && SMALL_SIGNS[child.value.toLowerCase()];
    const next = old[index + 1];
    // "[1]" names a source.
    if (signs && next?.type === "text" && /^[\d+-]+$/.test(next.value))
      next.value = next.value.replace(/./g, (sign) => signs["0123456789+-".indexOf(sign)]!);
    // Underlined blanks are a place for an answer.
    if (child.type === "html" && /^<u>$/i.test(child.value) && next?.type === "text" && !next.value.trim())
      next.value = "_".repeat(Math.max(6, textWidth(next.value)));
  }
  const parts = old.flatMap((child) => takeWords(child, hasEnd));
  if (parts.length === old.length && parts.every((part, index) => part === old[index])) return [node];
  if (node.type === "paragraph") return cutParagraph(parts);
  node.children = (HOLDERS.has(node.type) ? parts : joinParts(parts)) as typeof node.children;
  return [node];
}

/** What holds paragraphs, not words. */
const HOLDERS = names("root blockquote list listItem footnoteDefinition table tableRow");

function readTag(value: string, hasEnd: HasEnd): Nodes | Cut | [] {
  const [, end, given = "", attributes] = TAG.exec(value) ?? [];
  const name = given.toLowerCase();
  const isKnown = [WORDS, BLOCKS, TABLES, PICTURES].some((list) => list.has(name));
  // "<address>" without an end is a place that somebody shall fill in.
  if (!isKnown || !(end || attributes?.trim() || COMPLETE.has(name) || hasEnd(name))) return { type: "text", value };
  if (TABLES.has(name)) {
    throw new Problem(
      "HTML 表格放不进文档。写成 Markdown 表格：第一行 | 名称 | 金额 |，第二行 | --- | --- |，以后每行一条；格内换行写 <br>。",
    );
  }
  if (PICTURES.has(name)) {
    const source = /\ssrc\s*=\s*["']?([^"'\s>]+)/i.exec(value)?.[1] ?? "图片.png";
    throw new Problem(`HTML 图片“${value.slice(0, 60)}”放不进文档。写成 ![说明](${source})，用本地的图片文件。`);
  }
  if (name === "br") return { type: "break" };
  return BLOCKS.has(name) ? { type: "cut", depth: end ? 0 : Number(/^h(\d)$/.exec(name)?.[1] ?? 0) } : [];
}

function cutParagraph(parts: readonly (Nodes | Cut)[]): Nodes[] {
  const pieces: { depth: number; parts: Nodes[] }[] = [{ depth: 0, parts: [] }];
  for (const part of parts) {
    if (part.type === "cut") pieces.push({ depth: part.depth, parts: [] });
    else pieces.at(-1)!.parts.push(part);
  }
  return pieces.flatMap(({ depth, parts }): Nodes[] => {
    const children = joinParts(parts) as PhrasingContent[];
    if (children.every((child) => child.type === "html")) return children;
    return [depth > 0 ? { type: "heading", depth: depth as 1, children } : { type: "paragraph", children }];
  });
}

/** Inside a line, a cut can only end the line. Spaces beside tags and ends of lines mean nothing in HTML. */
function joinParts(parts: readonly (Nodes | Cut)[]): Nodes[] {
  const joined: Nodes[] = [];
  const trimEnd = () => {
    const last = joined.at(-1);
    if (last?.type === "text") last.value = last.value.replace(/[ \t\n]+$/, "");
    if (last?.type === "text" && !last.value) joined.pop();
  };
  for (const part of parts) {
    const isStart = joined.length === 0 || joined.at(-1)!.type === "break";
    if (part.type === "text" && isStart) part.value = part.value.replace(/^[ \t\n]+/, "");
    if (part.type === "text" && !part.value) continue;
    if (part.type !== "cut" && part.type !== "break") {
      joined.push(part);
      continue;
    }
    trimEnd();
    if (joined.length > 0 && !(part.type === "cut" && isStart)) joined.push({ type: "break" });
  }
  trimEnd();
  while (joined.at(-1)?.type === "break") joined.pop();
  return joined;
}
