// Reads the article of a web page as Markdown, without menus and advertisements.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type TurndownService from "turndown";
import { ServiceError } from "../http.ts";

const LIMIT_MS = 30_000;
const MAX_BYTES = 10 * 1024 * 1024;
const MAX_CHARACTERS = 200_000;
/** Some sites only answer browsers. */
const USER_AGENT = "Mozilla/5.0 (compatible; Velmora)";

export async function readPage(url: string): Promise<{ content: string; truncated: boolean }> {
  const { type, bytes } = await download(url);
  const text = decode(bytes, type);
  const content = /html/i.test(type) || /^\s*<(?:!doctype html|html)/i.test(text) ? await toMarkdown(text, url) : text;
  return { content: content.slice(0, MAX_CHARACTERS), truncated: content.length > MAX_CHARACTERS };
}

/** The error codes if the site has closed a connection just when it was used again. */
const CLOSED_CONNECTION = ["ECONNRESET", "UND_ERR_SOCKET"];

async function download(url: string, isLastTry = false): Promise<{ type: string; bytes: Buffer }> {
  let response: Response;
  const parts: Uint8Array[] = [];
  let size = 0;
  try {
    const headers = { "user-agent": USER_AGENT, accept: "text/html,text/*;q=0.9,*/*;q=0.5" };
    response = await fetch(url, { headers, signal: AbortSignal.timeout(LIMIT_MS) });
    for await (const part of response.body ?? []) {
      parts.push(part);
      size += part.length;
      if (size > MAX_BYTES) break;
    }
  } catch (error) {
    const { cause = error } = error as Error;
    if (!isLastTry && CLOSED_CONNECTION.includes((cause as NodeJS.ErrnoException).code ?? ""))
      return download(url, true);
    throw new ServiceError(422, `无法打开网页：${errorMessage(cause)}`);
  }
  if (!response.ok) throw new ServiceError(422, `网页返回了错误 ${response.status}`);
  const type = response.headers.get("content-type") ?? "text/html";
  if (!/text|html|xml|json|javascript/i.test(type)) throw new ServiceError(422, `这个网址不是网页（${type}）`);
  return { type, bytes: Buffer.concat(parts) };
}

/** Many Chinese pages aren't written in UTF-8, and some say so only in the page itself. */
function decode(bytes: Buffer, type: string): string {
  const declared = /charset=["']?([\w-]+)/i;
  const charset = declared.exec(type)?.[1] ?? declared.exec(bytes.toString("latin1", 0, 4096))?.[1] ?? "utf-8";
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return bytes.toString("utf8");
  }
}

/** The libraries are loaded with the first page. */
async function toMarkdown(html: string, url: string): Promise<string> {
  const [{ parseHTML }, { Readability }, { default: Turndown }] = await Promise.all([
    import("linkedom"),
    import("@mozilla/readability"),
    import("turndown"),
  ]);
  // Adds the body, which pages may leave out, since the parser doesn't.
  const { document } = parseHTML(/<body[\s>]/i.test(html) ? html : `<html><body>${html}</body></html>`);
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
  const whole = document.body?.innerHTML ?? html;
  const article = new Readability(document).parse();
  const turndown = new Turndown({ headingStyle: "atx", codeBlockStyle: "fenced" });
  addTables(turndown);
  const markdown = turndown.turndown(article?.content || whole);
  return article?.title ? `# ${article.title}\n\n${markdown}` : markdown;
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
    filter: (node) => /^T[DH]$/.test(node.nodeName) && isData(node),
    replacement: (content) =>
      `| ${content
        .trim()
        .replace(/\s*\n\s*/g, " ")
        .replaceAll("|", "\\|")} `,
  });
  turndown.addRule("row", {
    filter: (node) => node.nodeName === "TR" && isData(node),
    replacement(content, node) {
      const isFirst = tableOf(node)?.querySelector("tr") === node;
      const cells = node.querySelectorAll("td, th").length;
      return `${content}|\n${isFirst ? `${"| --- ".repeat(cells)}|\n` : ""}`;
    },
  });
  turndown.addRule("table", {
    filter: (node) => node.nodeName === "TABLE" && isData(node),
    replacement: (content) => `\n\n${content.trim().replace(/\n{2,}/g, "\n")}\n\n`,
  });
}

/** False for tables that only arrange parts of the page. */
function isData(node: PageElement): boolean {
  const table = tableOf(node);
  return !table?.querySelector("table") && (table?.querySelector("tr")?.querySelectorAll("td, th").length ?? 0) > 1;
}

function tableOf(node: PageElement): PageElement | null {
  for (let at: PageElement | null = node; at; at = at.parentNode) {
    if (at.nodeName === "TABLE") return at;
  }
  return null;
}
