// The thread that writes a web page's article as Markdown.
import { parentPort, workerData } from "node:worker_threads";
import { Readability } from "@mozilla/readability";
import { parseHTML } from "linkedom";
import TurndownService from "turndown";

export interface WebPage {
  html: string;
  url: string;
}

function toMarkdown({ html, url }: WebPage): string {
  const document = openPage(html);
  for (const element of document.querySelectorAll("script, style, noscript, template")) element.remove();
  for (const [selector, attribute] of [
    ["a[href]", "href"],
    ["img[src]", "src"],
  ] as const) {
    for (const element of document.querySelectorAll(selector)) {
      const target = URL.parse(element.getAttribute(attribute) ?? "", url);
      if (target) element.setAttribute(attribute, target.href);
    }
  }
  const whole = document.body.innerHTML;
  const article = new Readability(document).parse();
  const turndown = new TurndownService({ headingStyle: "atx", codeBlockStyle: "fenced" });
  addTables(turndown);
  const markdown = turndown.turndown(article?.content || whole);
  return article?.title ? `# ${article.title}\n\n${markdown}` : markdown;
}

/** Pages may leave out the tags of head and body, which the parser doesn't add. Without them it finds no text. */
function openPage(html: string) {
  const inner = html.replace(/<\/?(?:html|head|body)(?:\s(?:"[^"]*"|'[^']*'|[^>"'])*)?>/gi, "");
  const { document } = parseHTML(`<!doctype html><html><head></head><body>${inner}</body></html>`);
  document.head.append(...document.querySelectorAll("body > title, body > meta, body > base"));
  return document;
}

/** The members of the library's elements that are used here. */
interface PageElement {
  nodeName: string;
  parentNode: PageElement | null;
  querySelector(selector: string): PageElement | null;
  querySelectorAll(selector: string): { length: number };
}

/** Writes tables, since the library would write each cell as a paragraph. */
function addTables(turndown: TurndownService): void {
  turndown.addRule("cell", {
    filter: (node) => /^T[DH]$/.test(node.nodeName) && readTable(node)?.isData === true,
    replacement: (content) =>
      `| ${content
        .trim()
        .replace(/\s*\n\s*/g, " ")
        .replaceAll("|", "\\|")} `,
  });
  turndown.addRule("row", {
    filter: (node) => node.nodeName === "TR" && readTable(node)?.isData === true,
    replacement(content, node) {
      const isFirst = readTable(node)?.firstRow === node;
      const cells = node.querySelectorAll("td, th").length;
      return `${content}|\n${isFirst ? `${"| --- ".repeat(cells)}|\n` : ""}`;
    },
  });
  turndown.addRule("table", {
    filter: (node) => node.nodeName === "TABLE" && readTable(node)?.isData === true,
    replacement: (content) => `\n\n${content.trim().replace(/\n{2,}/g, "\n")}\n\n`,
  });
}

interface Table {
  firstRow: PageElement | null;
  /** False for tables that only arrange parts of the page. */
  isData: boolean;
}

/** Kept, since each cell asks, and the library searches the whole table for an answer. */
const tables = new WeakMap<PageElement, Table>();

function readTable(node: PageElement): Table | undefined {
  const element = tableOf(node);
  if (!element) return undefined;
  let table = tables.get(element);
  if (!table) {
    const firstRow = element.querySelector("tr");
    const cells = firstRow?.querySelectorAll("td, th").length ?? 0;
    table = { firstRow, isData: cells > 1 && !element.querySelector("table") };
    tables.set(element, table);
  }
  return table;
}

function tableOf(node: PageElement): PageElement | null {
  for (let at: PageElement | null = node; at; at = at.parentNode) {
    if (at.nodeName === "TABLE") return at;
  }
  return null;
}

parentPort?.postMessage(toMarkdown(workerData as WebPage));
