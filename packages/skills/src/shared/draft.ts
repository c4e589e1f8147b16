// A draft in Markdown, from which new documents are made: settings between two "---" lines, then the text.
import { dropForbidden } from "@velmora/documents/xml-text.ts";
import type { Code, Nodes, Root, RootContent, Text } from "mdast";
import remarkCjkFriendly from "remark-cjk-friendly";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { Problem } from "./commands.ts";

declare module "mdast" {
  interface ImageData {
    /** How much of the page's width the picture may take. */
    percent?: number;
  }
}

export interface Draft {
  settings: Partial<Record<string, string>>;
  content: Root;
}

/** The settings of a document, both for Word and for PDF. */
export const DOCUMENT_SETTINGS = [
  "title",
  "subtitle",
  "author",
  "date",
  "header",
  "cover",
  "toc",
  "landscape",
  "color",
] as const;

const SETTINGS = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

/** `known` are the settings that the document has; any other is a mistake. */
export function parseDraft(text: string, known: readonly string[]): Draft {
  const source = dropForbidden(text.replace(/^\uFEFF/, ""));
  const block = SETTINGS.exec(source);
  const settings: Draft["settings"] = {};
  for (const line of block?.[1]?.split(/\r?\n/) ?? []) {
    if (!line.trim()) continue;
    const [, name = "", value = ""] = /^([^:]+):(.*)$/.exec(line) ?? [];
    if (!known.includes(name.trim())) {
      throw new Problem(
        `开头的设置中没有“${line.trim()}”。可用：${known.join("、")}；每行写“title: 年度报告”这样的一项。`,
      );
    }
    settings[name.trim()] = value.trim().replace(/^(["'])(.*)\1$/, "$2");
  }
  const content = unified()
    .use(remarkParse)
    .use(remarkGfm)
    .use(remarkCjkFriendly)
    .parse(source.slice(block?.[0].length ?? 0));
  if (content.children.length === 0) throw new Problem("草稿里没有正文。");
  joinLines(content);
  takeWidths(content);
  return { settings, content };
}

/** Whether a setting such as "landscape: 是" says yes. */
export function isOn(setting: string | undefined): boolean {
  return setting !== undefined && !/^(否|no|false)?$/i.test(setting);
}

/** A line's end inside a paragraph is a space, except between Chinese characters, where it is nothing. */
function joinLines(content: Root): void {
  const texts = textsOf(content);
  const whole = texts.map(({ value }) => value).join("");
  let start = 0;
  for (const text of texts) {
    const { value } = text;
    const offset = start;
    text.value = value.replaceAll("\n", (_, at: number) => {
      const isInside = CHINESE.test(whole[offset + at - 1] ?? "") && CHINESE.test(whole[offset + at + 1] ?? "");
      return isInside ? "" : " ";
    });
    start += value.length;
  }
}

/** Pictures may say how much of the page's width they take at most: "![门店](门店.png){width=60%}". */
function takeWidths(node: Nodes): void {
  if (!("children" in node)) return;
  const children = node.children as Nodes[];
  for (const [index, child] of children.entries()) {
    takeWidths(child);
    const next = children[index + 1];
    if (child.type !== "image" || next?.type !== "text") continue;
    const [whole = "", percent] = /^\{ *width *= *"?([1-9]\d?|100)%"? *\}/.exec(next.value) ?? [];
    if (!percent) continue;
    child.data = { percent: Number(percent) };
    next.value = next.value.slice(whole.length);
    if (!next.value) children.splice(index + 1, 1);
  }
}

const CHINESE = /[\p{Script=Han}\u3000-\u303f\uff00-\uffef]/u;

function textsOf(node: Nodes): Text[] {
  if (node.type === "text") return [node];
  return "children" in node ? (node.children as Nodes[]).flatMap(textsOf) : [];
}

/** The text of a comment that stands alone: "<!-- 分页 -->". */
export function commentText(node: Nodes): string | undefined {
  return node.type === "html" ? /^<!--([\s\S]*?)-->$/.exec(node.value.trim())?.[1]?.trim() : undefined;
}

/** A paragraph that holds nothing but one picture. */
export function lonePicture(node: RootContent) {
  const [only, ...others] = node.type === "paragraph" ? node.children : [];
  return only?.type === "image" && others.length === 0 ? only : undefined;
}

/** What a paragraph says about the table or chart right behind it: "表：各地区销售额", "图：各地区销售额". */
export function captionFor(next: RootContent | undefined, node: RootContent | undefined): string | undefined {
  const [, kind, caption] = node?.type === "paragraph" ? (/^([表图])[:：]\s*(.+)$/s.exec(plainText(node)) ?? []) : [];
  const isMeant = kind === "表" ? next?.type === "table" : isChart(next);
  return isMeant ? caption : undefined;
}

export function isChart(node: RootContent | undefined): node is Code & { lang: "chart" } {
  return node?.type === "code" && node.lang === "chart";
}

export function plainText(node: Nodes): string {
  if ("value" in node) return node.type === "html" ? "" : node.value;
  if (node.type === "break") return "\n";
  return "children" in node ? (node.children as Nodes[]).map(plainText).join("") : "";
}
