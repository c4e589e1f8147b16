// Writes the parts of a page as Markdown. Nothing is escaped, and letters get no marks for bold or italics, so that each text
// can be searched as it stands on the page.
import { SAME_AS_ABOVE } from "@velmora/shared/utils/joined-cells.ts";
import { raisedText } from "@velmora/shared/utils/raised-text.ts";
import { FILE } from "./page-amounts.ts";
import { codeBlock } from "./page-code.ts";
import { Flow } from "./page-flow.ts";
import { areApart } from "./page-spaces.ts";
import { readTable } from "./page-table.ts";
import { childElements, findElement, isElement, type PageElement, type PagePart, textOf } from "./page-tree.ts";

/** Of longer lists, only what is chosen is told. */
const MOST_OPTIONS = 20;

const PICTURE = /\.(?:png|jpe?g|gif|svg|webp)$/i;

type Write = (element: PageElement, flow: Flow) => void;

const WRITERS: Partial<Record<string, Write>> = {
  a: writeLink,
  br: (_, flow) => flow.breakLine(),
  code: writeCode,
  img: writeImage,
  input: writeField,
  math: writeFormula,
  msup: writePower,
  select: writeChoice,
  sup: (element, flow) => flow.change(() => writeParts(element, flow), raisedText),
  table: writeTable,
  ...sameFor("pre", (element, flow) => flow.addBlock(codeBlock(element))),
  ...sameFor("del s strike", (element, flow) =>
    flow.change(
      () => writeParts(element, flow),
      (text) => `~~${text}~~`,
    ),
  ),
  ...sameFor("h1 h2 h3 h4 h5 h6", writeHeading),
  ...sameFor("ul ol menu dir", (element, flow) => flow.addBlock(listText(element))),
  ...sameFor("blockquote", (element, flow) => flow.addBlock(blocksOf(element).join("\n\n").replace(/^/gm, "> "))),
  ...sameFor("time relative-time", writeTime),
  ...sameFor("iframe frame embed object", writeFrame),
  ...sameFor("audio video", () => {}),
};

function sameFor(names: string, write: Write) {
  return Object.fromEntries(names.split(" ").map((name) => [name, write]));
}

export function writeMarkdown(parts: readonly PagePart[]): string {
  return blocksIn(parts).join("\n\n");
}

function blocksIn(parts: readonly PagePart[], holder?: PageElement): string[] {
  const flow = new Flow();
  writeAll(parts, flow, holder);
  flow.endBlock();
  return flow.blocks;
}

const blocksOf = (element: PageElement) => blocksIn(element.parts, element);
const lineOf = (element: PageElement) =>
  blocksOf(element)
    .join(" ")
    .replace(/\s*\n\s*/g, " ");

const writeParts: Write = (element, flow) => writeAll(element.parts, flow, element);

function writeAll(parts: readonly PagePart[], flow: Flow, holder?: PageElement): void {
  let before: PagePart | undefined;
  for (const part of parts) {
    if (isElement(before) && isElement(part) && areApart(before, part)) flow.separate();
    write(part, flow, holder);
    before = part;
  }
}

function write(part: PagePart, flow: Flow, holder?: PageElement): void {
  if (!isElement(part)) {
    flow.add(part, holder?.keepsSpaces);
    return;
  }
  const { name, place } = part;
  const end = () => {
    if (place === "block") flow.endBlock();
    else if (place === "apart") flow.separate();
  };
  end();
  (WRITERS[name] ?? writeParts)(part, flow);
  end();
}

function writeHeading(element: PageElement, flow: Flow): void {
  const text = lineOf(element);
  if (text) flow.addBlock(`${"#".repeat(Math.max(2, Number(element.name[1])))} ${text}`);
}

function listText(list: PageElement): string {
  let number = Number(list.attributes.start) || 1;
  const items = list.parts.flatMap((part) => {
    if (!isElement(part) || part.name !== "li") return blocksIn([part], list);
    const text = blocksOf(part).join("\n");
    if (!text) return [];
    if (part.attributes.value) number = Number(part.attributes.value) || number;
    return `${list.name === "ol" ? `${number++}.` : "-"} ${text.replace(/\n(?=.)/g, "\n  ")}`;
  });
  return items.join("\n");
}

/** A link that consists of a picture is one or the other. */
function writeLink(element: PageElement, flow: Flow): void {
  const picture = textOf(element).trim() ? undefined : findElement(element, ({ name }) => name === "img");
  const isPicture = picture && (!picture.attributes.alt?.trim() || PICTURE.test(element.address ?? ""));
  if (isPicture) element.address = undefined;
  if (element.address) flow.addLink(element.address, () => writeParts(element, flow));
  else writeParts(element, flow);
}

/** Pictures outside of the article are mostly signs and advertisements, as are those without a text in a link's words. */
function writeImage({ attributes, address, isArticle, parent }: PageElement, flow: Flow): void {
  const text = attributes.alt?.trim() ?? "";
  const link = parent?.name === "a" && parent.address ? parent : undefined;
  const hasWords = link !== undefined && textOf(link).trim() !== "";
  if (isArticle && address && (link ? hasWords && text : true)) flow.add(`![${text}](${address})`);
  else if (isArticle || (link && !hasWords)) flow.add(text);
}

function writeCode(element: PageElement, flow: Flow): void {
  if (findElement(element, ({ name }) => name === "br")) flow.addBlock(codeBlock(element));
  else
    flow.change(
      () => writeParts(element, flow),
      (text) => `\`${text}\``,
    );
}

function writeTable(element: PageElement, flow: Flow): void {
  const table = readTable(element);
  if (!table) {
    writeParts(element, flow);
    return;
  }
  for (const caption of table.captions) flow.addBlock(lineOf(caption));
  const [head] = table.rows;
  while (head!.length < table.width) head!.push("left");
  const lines = table.rows.map((row) => {
    const cells = row.map((place) => {
      if (place === "above") return SAME_AS_ABOVE;
      return place === "left" ? "" : lineOf(place.element).replaceAll("|", "\\|");
    });
    return `| ${cells.join(" | ")} |`;
  });
  flow.addBlock([lines[0], `${"| --- ".repeat(table.width)}|`, ...lines.slice(1)].join("\n"));
}

/** A text such as "3 days ago" gets its date. */
function writeTime(element: PageElement, flow: Flow): void {
  const [, day, hour] = /^(\d{4}-\d\d-\d\d)(?:[T ](\d\d:\d\d))?/.exec(element.attributes.datetime ?? "") ?? [];
  const date = [day, hour].filter(Boolean).join(" ");
  if (!textOf(element).trim()) flow.add(date);
  flow.change(
    () => writeParts(element, flow),
    (text) => (!date || /\d{4}/.test(text) ? text : `${text}（${date}）`),
  );
}

function writeFormula(element: PageElement, flow: Flow): void {
  const source = findElement(element, ({ name }) => name === "annotation");
  if (source) flow.add(textOf(source));
  else writeParts(element, flow);
}

function writePower({ parts }: PageElement, flow: Flow): void {
  const [base, power] = parts.filter(isElement);
  if (base) write(base, flow);
  if (power) flow.change(() => write(power, flow), raisedText);
}

function writeChoice(element: PageElement, flow: Flow): void {
  const options = childElements(element);
  const chosen = options.find(({ attributes }) => attributes.selected !== undefined) ?? options[0];
  const shown = options.length > MOST_OPTIONS ? [chosen!] : options;
  flow.add(
    shown
      .map((option) => textOf(option).trim())
      .filter(Boolean)
      .join(" / "),
  );
}

function writeField({ attributes: { type = "text", value = "", checked } }: PageElement, flow: Flow): void {
  if (/^(?:checkbox|radio)$/i.test(type)) flow.add(checked === undefined ? "☐ " : "☑ ");
  else if (/^(?:text|number|tel|email|url|date)$/i.test(type)) flow.add(value);
}

/** Most others beside the article are advertisements and buttons. */
function writeFrame({ name, address, attributes, isArticle }: PageElement, flow: Flow): void {
  if (address && (isArticle || name === "frame" || FILE.test(address)))
    flow.addBlock(`[${attributes.title || "内嵌的页面"}](${address})`);
}
