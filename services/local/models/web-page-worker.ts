// The thread that writes what a web page says as Markdown.
import { parentPort, workerData } from "node:worker_threads";
import { Readability } from "@mozilla/readability";
import { parseHTML } from "linkedom";
import { type PagePlace, shownAddress } from "./web-page/page-addresses.ts";
import { choosePage } from "./web-page/page-choice.ts";
import { isPublishedIn, type PageHints, readHints } from "./web-page/page-hints.ts";
import { writeMarkdown } from "./web-page/page-markdown.ts";
import { findElement, MARK, type PageElement, type PageNode, readTree, textOf } from "./web-page/page-tree.ts";

export interface WebPage {
  html: string;
  url: string;
}

/** Pages with less text may only forward, or wait for a script. */
const FEW_CHARACTERS = 200;
const ADDRESSES = /\]\([^)\s]*\)/g;

function toMarkdown({ html, url }: WebPage): string {
  const document = openPage(html);
  const base = URL.parse(document.querySelector("base[href]")?.getAttribute("href") ?? "", url)?.href ?? url;
  const hints = readHints(document);
  const sheets = Array.from(document.querySelectorAll("style"), (sheet) => (sheet as PageNode).textContent).join("\n");
  for (const element of document.querySelectorAll(
    "script:not([type='application/ld+json']), style, noscript, template",
  ))
    element.remove();
  // WeChat's own script shows the article when all of it has arrived.
  for (const article of document.querySelectorAll("#js_content")) article.removeAttribute("style");

  const { root, elements } = readTree(document.body, sheets, { url, base });
  const article = new Readability(document, { serializer: (content) => content as unknown as PageNode }).parse();
  for (const node of article?.content?.querySelectorAll("*") ?? []) {
    for (const name of node.getAttributeNames()) {
      if (name.startsWith(MARK)) elements[Number(name.slice(MARK.length))]!.isArticle = true;
    }
  }
  const { title, parts } = choosePage(root, article?.title || document.title);
  const text = writeMarkdown(parts);
  const { published } = hints;
  return [
    title && `# ${title}`,
    published && !isPublishedIn(text, published) && `发布时间：${published}`,
    text,
    text.replace(ADDRESSES, "").length < FEW_CHARACTERS && explainShort(root, hints, { url, base }),
  ]
    .filter(Boolean)
    .join("\n\n");
}

/** Says why a page has hardly any text. */
function explainShort(root: PageElement, { target, hasScripts, asksForScripts }: PageHints, place: PagePlace): string {
  const address = target && shownAddress(target, place);
  if (address && address !== place.url) return `[这个网页只转到另一个网址：${address}]`;
  const isToBeFilled = ({ name, attributes, parts }: PageElement) =>
    name === "div" && attributes.id !== undefined && !parts.some((part) => textOf(part).trim());
  if (!hasScripts || !(asksForScripts || !textOf(root).trim() || findElement(root, isToBeFilled))) return "";
  return "[这个网页的内容要由脚本载入，这里读不到。请改用浏览器工具（BrowserNavigate）打开它]";
}

/** Pages may leave out the tags of head and body, which the parser doesn't add. Without them it finds no text. */
function openPage(html: string) {
  const inner = html
    .replace(/<\/?(?:html|head|body)(?:\s(?:"[^"]*"|'[^']*'|[^>"'])*)?>/gi, "")
    // Browsers don't end a script here either, but the parser would then take all that follows for a part of it.
    .replace(/(<script\b[^>]*)\/>/gi, "$1>");
  const { document } = parseHTML(`<!doctype html><html><head></head><body>${inner}</body></html>`);
  document.head.append(...document.querySelectorAll("body > title, body > meta, body > base"));
  return document;
}

parentPort?.postMessage(toMarkdown(workerData as WebPage));
