// The words that a document gets without standing in its draft.
import type { Nodes, Root } from "mdast";
import { isChart, plainText } from "./draft.ts";
import { isHardlyChinese } from "./hardly-chinese.ts";

const CHINESE = {
  language: "zh-CN",
  figure: (number: number, caption: string) => `图 ${number}　${caption}`,
  table: (number: number, caption: string) => `表 ${number}　${caption}`,
  contents: "目录",
  /** Between the author and the date. */
  between: "　·　",
  picture: "图片",
  chart: "图表",
  /** In the list of Word's styles. */
  styles: { details: "文档信息", code: "代码", tableCaption: "表题", table: "Velmora 表格" },
};

export type DraftWords = typeof CHINESE;

const ENGLISH: DraftWords = {
  language: "en",
  figure: (number, caption) => `Figure ${number}. ${caption}`,
  table: (number, caption) => `Table ${number}. ${caption}`,
  contents: "Contents",
  between: " · ",
  picture: "Picture",
  chart: "Chart",
  styles: { details: "Document Details", code: "Code", tableCaption: "Table Caption", table: "Velmora Table" },
};

/** English if there is hardly any Chinese in what people will read. */
export const wordsFor = (title: string | undefined, content: Root): DraftWords =>
  isHardlyChinese(`${title ?? ""} ${textOf(content)}`) ? ENGLISH : CHINESE;

/** Programs and formulas are the same everywhere. */
function textOf(node: Nodes): string {
  if (node.type === "formula" || (node.type === "code" && !isChart(node))) return "";
  return "children" in node ? node.children.map(textOf).join(" ") : plainText(node);
}
