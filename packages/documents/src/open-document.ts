// The text of OpenDocument files (.odt, .ods, .odp). They hold texts, numbers and dates as people see them.
import { strFromU8, unzipSync } from "fflate";
import { commentLine, readCommentedWords } from "./comments.ts";
import { chartLine } from "./drawings.ts";
import { boxMark, isAutomaticHead, joinLines, withAsides } from "./lines.ts";
import { readFonts, readHeights } from "./open-fonts.ts";
import { readPointNumbers } from "./open-lists.ts";
import { Problem } from "./problem.ts";
import { SAME_AS_ABOVE } from "./word/merged-cells.ts";
import { type Height, toSmallSigns, withSymbols } from "./word/signs.ts";
import {
  attribute,
  child,
  childElements,
  closest,
  descendants,
  type Element,
  isElement,
  type Node,
  parseXml,
} from "./xml.ts";

/** Empty rows and cells up to the end of a sheet are written once, with a count. Filled ones are seldom so many. */
const MOST_REPEATED = 1000;
const MOST_COLUMNS = 16_384;
const NOTES: Partial<Record<string, string>> = { footnote: "脚注", endnote: "尾注" };
/** The first page and those on the left may have others. */
const HEADS = ["header", "header-first", "header-left", "footer", "footer-first", "footer-left"] as const;

interface Beside {
  /** Notes and comments are added to this list. */
  asides: string[];
  /** The words that each comment is about, by the comment's name. */
  commented: ReadonlyMap<string, string>;
  /** The marks of comments whose words haven't ended yet, also by name. */
  marks: Map<string, string>;
  /** Returns the text of a chart or a formula. `name` is that of its folder. */
  objectText(name: string): string;
  /** Returns what is printed before a list item or a heading, such as "3. ". */
  numberOf(point: Element): string;
  /** Returns the name of the font in which a text is written. */
  fontOf(holder: Element): string | undefined;
  heightOf(holder: Element): Height | undefined;
}

export function openDocumentText(bytes: Uint8Array): string {
  const parts = unzipSync(bytes, {
    filter: ({ name }) => /^((Object [\w ]+\/)?content|styles)\.xml$|^META-INF\/manifest\.xml$/.test(name),
  });
  const read = (name: string) => (parts[name] ? parseXml(strFromU8(parts[name]), name).documentElement : null);
  if (strFromU8(parts["META-INF/manifest.xml"] ?? new Uint8Array()).includes("encryption-data"))
    throw new Problem("文件有打开密码。请用户去掉密码，另存后重试。");
  const [content, styles] = [read("content.xml"), read("styles.xml")];
  const [body] = childElements(child(content, "office:body"));
  if (!body) throw new Problem("文件里没有内容，可能已损坏。请用户重新打开并另存一份，再重试。");
  const beside: Beside = {
    asides: [],
    commented: readCommentedWords(body),
    marks: new Map(),
    objectText: (name) => objectText(read(`${name.replace(/^\.\//, "")}/content.xml`), beside),
    numberOf: readPointNumbers([content, styles]),
    fontOf: readFonts([content, styles]),
    heightOf: readHeights([content, styles]),
  };
  const texts = bodyTexts(body, beside);
  const masters = childElements(child(styles, "office:master-styles"), "style:master-page");
  const heads = masters.flatMap((master) =>
    HEADS.flatMap((name) => {
      const text = inOneLine(child(master, `style:${name}`), beside);
      if (isElement(body, "office:spreadsheet") && isAutomaticHead(text)) return [];
      return text ? [`${name.startsWith("header") ? "页眉" : "页脚"}：${text}`] : [];
    }),
  );
  const common = commonTexts(body, masters, beside);
  return withAsides(texts, [...common, ...new Set(heads), ...beside.asides]);
}

/** Returns the texts that are repeated on many slides, such as a company's name. */
function commonTexts(body: Element, masters: readonly Element[], beside: Beside): string[] {
  const used = new Set(childElements(body, "draw:page").map((page) => attribute(page, "draw:master-page-name")));
  const drawn = masters
    .filter((master) => used.has(attribute(master, "style:name")))
    .flatMap((master) => childElements(master))
    // The text of a placeholder only tells people what to write there.
    .filter((part) => part.prefix === "draw" && !attribute(part, "presentation:class"))
    .map((part) => frameText(part, beside) ?? inOneLine(part, beside));
  const feet = childElements(body, "presentation:footer-decl").map(({ textContent }) => textContent?.trim() ?? "");
  const texts = [...new Set([...drawn, ...feet])].filter((text) => text && text !== "[图片]");
  return texts.length > 0 ? [`每页都有：${texts.join("；")}`] : [];
}

function bodyTexts(body: Element, beside: Beside): string[] {
  if (isElement(body, "office:spreadsheet")) {
    return childElements(body, "table:table").map((sheet) =>
      [
        `## ${attribute(sheet, "table:name") ?? ""}`,
        ...tableLines(sheet, beside),
        ...blocks(child(sheet, "table:shapes"), beside),
      ].join("\n"),
    );
  }
  if (!isElement(body, "office:presentation")) return blocks(body, beside);
  return childElements(body, "draw:page").map((page, index) => {
    const words = inOneLine(child(page, "presentation:notes"), beside);
    const lines = [`=== 第 ${index + 1} 页 ===`, ...blocks(page, beside), words && `备注：${words}`];
    return lines.filter(Boolean).join("\n");
  });
}

/** Returns all paragraphs and tables, including those in sections, lists and frames. */
function blocks(parent: Node | undefined, beside: Beside): string[] {
  return childElements(parent).flatMap((node, index) => {
    if (isElement(node, "text:p") || isElement(node, "text:h")) {
      const isPoint = isElement(parent, "text:list-item") && index === 0;
      const isInList = isElement(parent, "text:list-item") || isElement(parent, "text:list-header");
      const isHeading = isElement(node, "text:h") && !isInList;
      const number = isPoint ? beside.numberOf(parent) : isHeading ? beside.numberOf(node) : "";
      const text = lineText(node, beside).trim();
      return text ? [number + text] : [];
    }
    if (isElement(node, "table:table")) return [tableLines(node, beside).join("\n")];
    if (
      isElement(node, "text:tracked-changes") ||
      isElement(node, "office:forms") ||
      isElement(node, "presentation:notes")
    )
      return [];
    // In a table, the mark stands behind the content of the cell. On slides, comments have a namespace of their own.
    if (node.localName === "annotation")
      return isElement(parent, "table:table-cell") ? [] : [commentMark(node, beside)];
    const drawn = frameText(node, beside);
    if (drawn) return [drawn];
    return blocks(node, beside);
  });
}

const inOneLine = (parent: Node | undefined, beside: Beside) => joinLines(blocks(parent, beside).join("\n"));

function tableLines(table: Element, beside: Beside): string[] {
  const countOf = (node: Element, kind: "rows" | "columns") =>
    Number(attribute(node, `table:number-${kind}-repeated`) ?? 1);
  const isSheet = isElement(table.parentNode, "office:spreadsheet");
  /** For each column, how many rows the cell further up still covers. */
  const covered: number[] = [];
  return rowsOf(table).flatMap((row) => {
    const texts: string[] = [];
    let column = 0;
    for (const cell of childElements(row)) {
      const isAbove = isElement(cell, "table:covered-table-cell") && covered[column]! > 0;
      covered[column] = isAbove ? covered[column]! - 1 : Number(attribute(cell, "table:number-rows-spanned") ?? 1) - 1;
      const comments = childElements(cell, "office:annotation").map((comment) => commentMark(comment, beside));
      const content = inOneLine(cell, beside).replaceAll("\t", " ") + comments.join("");
      const text = isAbove && !isSheet ? SAME_AS_ABOVE : content;
      const count = countOf(cell, "columns");
      for (let at = column; text && at < column + Math.min(count, MOST_REPEATED); at++) texts[at] = text;
      column = Math.min(column + count, MOST_COLUMNS);
    }
    const line = Array.from(texts, (text) => text ?? "").join("\t");
    return line ? Array.from({ length: Math.min(countOf(row, "rows"), MOST_REPEATED) }, () => line) : [];
  });
}

const rowsOf = (table: Element): Element[] =>
  childElements(table).flatMap((node) => {
    if (/rows$|row-group$/.test(node.localName ?? "")) return rowsOf(node);
    return isElement(node, "table:table-row") ? [node] : [];
  });

/** Returns the raised or lowered text right before another one. */
function smallBefore({ previousSibling: last }: Element, beside: Beside): string {
  return isElement(last) && beside.heightOf(last) ? smallBefore(last, beside) + last.textContent : "";
}

function lineText(node: Element, beside: Beside): string {
  const height = beside.heightOf(node);
  return Array.from(node.childNodes)
    .map((part): string => {
      if (part.nodeType === 3) {
        const text = withSymbols((part.nodeValue ?? "").replace(/\s+/g, " "), beside.fontOf(node));
        return height ? toSmallSigns(text, height, smallBefore(node, beside)) : text;
      }
      if (!isElement(part)) return "";
      if (isElement(part, "text:s")) return " ".repeat(Number(attribute(part, "text:c") ?? 1));
      if (isElement(part, "text:tab")) return "\t";
      if (isElement(part, "text:line-break")) return "\n";
      if (/FORMCHECKBOX$/.test(attribute(part, "field:type") ?? ""))
        return childElements(part).some((option) => attribute(option, "field:value") === "true") ? "☑" : "☐";
      if (/FORMDROPDOWN$/.test(attribute(part, "field:type") ?? "")) return chosenEntry(part);
      // The pronunciation that is printed above a character.
      if (isElement(part, "text:ruby-text")) return "";
      if (isElement(part, "text:note")) {
        const mark =
          (NOTES[attribute(part, "text:note-class") ?? ""] ?? "注") +
          (child(part, "text:note-citation")?.textContent ?? "");
        beside.asides.push(`${mark}：${inOneLine(child(part, "text:note-body"), beside)}`);
        return `[${mark}]`;
      }
      if (isElement(part, "office:annotation")) return commentMark(part, beside);
      if (isElement(part, "office:annotation-end")) return beside.marks.get(attribute(part, "office:name") ?? "") ?? "";
      if (isElement(part, "draw:text-box") || (part.prefix === "draw" && child(part, "text:p")))
        return boxMark(inOneLine(part, beside));
      return frameText(part, beside) ?? lineText(part, beside);
    })
    .join("");
}

/** Returns nothing if the comment's words follow, since the mark comes after them. */
function commentMark(comment: Element, beside: Beside): string {
  const mark = `批注${beside.asides.filter((aside) => aside.startsWith("批注")).length + 1}`;
  const name = attribute(comment, "office:name") ?? "";
  const author = child(comment, "dc:creator")?.textContent ?? "";
  const words = beside.commented.get(name);
  beside.asides.push(commentLine(mark, inOneLine(comment, beside), author, words));
  if (words === undefined) return `[${mark}]`;
  beside.marks.set(name, `[${mark}]`);
  return "";
}

function chosenEntry(list: Element): string {
  const valuesOf = (name: string) =>
    childElements(list)
      .filter((option) => attribute(option, "field:name")?.endsWith(name))
      .map((option) => attribute(option, "field:value") ?? "");
  return valuesOf("ListEntry")[Number(valuesOf("Selected")[0] ?? 0)] ?? "";
}

/** Returns the text for a picture, a chart or a formula. Undefined for all other elements. */
function frameText(frame: Element, beside: Beside): string | undefined {
  if (!isElement(frame, "draw:frame")) return undefined;
  // For objects and tables, the file also contains a picture, which isn't needed.
  const object = child(frame, "draw:object");
  if (object) return `[${beside.objectText(attribute(object, "xlink:href") ?? "")}]`;
  const isPicture = childElements(frame).every(
    (part) => !isElement(part, "table:table") && !isElement(part, "draw:text-box"),
  );
  return isPicture && child(frame, "draw:image") ? "[图片]" : undefined;
}

function objectText(content: Element | null, beside: Beside): string {
  const written = Array.from(content?.getElementsByTagNameNS("*", "annotation") ?? [])[0]?.textContent;
  if (written) return `公式：${written.trim()}`;
  const chart = child(content, "office:body", "office:chart", "chart:chart");
  if (chart) return `图表：${chartOf(chart, beside)}`;
  const texts = content ? descendants(content, "text:p").map(({ textContent }) => textContent?.trim()) : [];
  return [`嵌入对象`, ...texts.filter(Boolean)].join(" ");
}

/** A chart has its figures in a table, with the names of the series and the categories in the first row and column. */
function chartOf(chart: Element, beside: Beside): string {
  const titles = (["chart:title", "chart:subtitle"] as const).flatMap((name) => descendants(chart, name));
  const table = child(chart, "table:table");
  const [head = [], ...rows] = table ? tableLines(table, beside).map((line) => line.split("\t")) : [];
  const [series, labels] = [head.slice(1), rows.map(([name = ""], index) => name || String(index + 1))];
  const isByRow = descendants(closest(chart, "office:document-content") ?? chart, "style:chart-properties").some(
    (look) => attribute(look, "chart:series-source") === "rows",
  );
  return chartLine(
    titles.map(({ textContent }) => textContent ?? ""),
    isByRow
      ? rows.map(([name = "", ...values]) => ({ name, labels: series, values }))
      : series.map((name, index) => ({ name, labels, values: rows.map((row) => row[index + 1] ?? "") })),
  );
}
