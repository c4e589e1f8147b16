// Draws the agent's answers, which are written in Markdown: their tables, headings, code, bold text, quotes and links.
// All other marks can be read as they are.
import { element } from "./dom.page.ts";

/** Code without an end is still being written. */
const BLOCKS =
  /^```.*\n(?<code>[\s\S]*?)(?:^```[ \t]*$|(?![\s\S]))|^#{1,6} +(?<heading>.+)$|^\|.+\|[ \t]*$(?:\n^\|.+\|[ \t]*$)+/gm;
const MARKS =
  /^> ?|\*\*(?<bold>.+?)\*\*|`(?<code>[^`\n]+)`|!?\[(?<label>[^\]\n]*)\]\((?<target>(?:[^()\n]|\([^()\n]*\))*)\)/gm;
/** Only the web can be opened here: files lie on the computer. */
const WEB_ADDRESS = /^<?(https?:\/\/[^\s>]+)/i;
/** Bare addresses, and amounts that would read as positive ones if they broke behind their minus. */
const PLAIN =
  /(?<address>https?:\/\/(?:[\w.~:/?#[\]@!$&'*+,;=%-]|\([\w-]*\))*(?:[\w/=&#-]|\([\w-]*\)))|(?<amount>[-−]\s?\p{Lu}{0,3}\p{Sc}\s?\d[\d,.]*)/gu;
/** The line below a table's heading. */
const RULE = /^[\s|:-]+$/;
/** A number, amount or date, which must not break behind a minus. */
const FIGURE = /^(?=.*\d)(?!.*\p{L}{4}).{1,24}$/u;

type Groups = Record<string, string | undefined>;

export function drawAnswer(text: string): (Node | string)[] {
  return drawMatches(text, BLOCKS, drawBlock).map((part) =>
    typeof part === "string" && part.trim() ? element("p", {}, ...drawLine(part.trim())) : part,
  );
}

function drawBlock({ code, heading }: Groups, block: string): Node {
  if (code !== undefined) return element("pre", {}, code.trimEnd());
  if (heading) return element("strong", {}, ...drawLine(heading));
  const rows = block.split("\n").filter((line) => !RULE.test(line));
  const cells = (row: string) => row.trim().slice(1, -1).split("|");
  const drawn = rows.map((row) => element("tr", {}, ...cells(row).map((cell) => drawCell(cell.trim()))));
  return element("div", { className: "table" }, element("table", {}, ...drawn));
}

const drawCell = (text: string) => element("td", { className: FIGURE.test(text) ? "figure" : "" }, ...drawLine(text));

const drawLine = (text: string): (Node | string)[] =>
  drawMatches(text, MARKS, ({ bold, code, label = "", target = "" }) => {
    if (bold) return element("strong", {}, ...drawLine(bold));
    if (code) return element("code", {}, code);
    const [, href] = WEB_ADDRESS.exec(target.trim()) ?? [];
    return href ? drawLink(href, label) : label;
  }).flatMap((part) => (typeof part === "string" ? drawPlain(part) : part));

const drawPlain = (text: string) =>
  drawMatches(text, PLAIN, ({ address, amount = "" }) =>
    address ? drawLink(address) : element("span", { className: "figure" }, amount),
  );

const drawLink = (href: string, label = "") =>
  element("a", { href, target: "_blank", rel: "noopener noreferrer" }, label || href);

function drawMatches(text: string, marks: RegExp, draw: (groups: Groups, match: string) => Node | string) {
  const parts: (Node | string)[] = [];
  let end = 0;
  for (const { 0: match, index, groups } of text.matchAll(marks)) {
    parts.push(text.slice(end, index), draw(groups!, match));
    end = index + match.length;
  }
  return [...parts, text.slice(end)];
}
