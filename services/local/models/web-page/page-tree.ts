// A web page's texts as a person would see them, without scripts and hidden parts.

import { addressOf, type PagePlace } from "./page-addresses.ts";
import type { Amount } from "./page-amounts.ts";
import { readSheets } from "./page-styles.ts";

export interface PageElement {
  /** In small letters. */
  name: string;
  attributes: Partial<Record<string, string>>;
  classes: string[];
  /** Where it leads to, or what it shows. */
  address?: string;
  parent?: PageElement;
  parts: PagePart[];
  /** Whether texts stand directly in it. */
  hasText: boolean;
  /** Whether it has lines of its own, stands apart from what is beside it, or is a part of the text around it. */
  place: "block" | "apart" | "inline";
  /** Whether all that is in it stands apart. */
  isRow: boolean;
  keepsSpaces: boolean;
  /** Whether it is a picture or a frame of the page's article, or the texts directly in it belong there. */
  isArticle: boolean;
  amount?: Amount;
}

export type PagePart = PageElement | string;

/** The members of the library's nodes that are used here. */
export interface PageNode {
  nodeType: number;
  localName: string;
  data: string;
  textContent: string;
  firstChild: PageNode | null;
  nextSibling: PageNode | null;
  getAttributeNames(): Iterable<string>;
  getAttribute(name: string): string | null;
  /** Takes less time for classes. */
  getAttributeNode(name: string): { value: string } | null;
  setAttribute(name: string, value: string): void;
  remove(): void;
  querySelectorAll(selector: string): Iterable<PageNode>;
}

export const isElement = (part: PagePart | undefined): part is PageElement => typeof part === "object";

export const childElements = (element: PageElement, name?: string): PageElement[] =>
  element.parts.filter((part) => isElement(part)).filter((child) => !name || child.name === name);

export const textOf = (part: PagePart): string => (isElement(part) ? part.parts.map(textOf).join("") : part);

export const isNavigation = ({ name, attributes: { role = "" } }: PageElement) =>
  name === "nav" || /^(?:navigation|menu|menubar|tablist|toolbar)$/.test(role);

/** The names by which scripts and sheets know it. */
export const signsOf = ({ attributes: { id = "", class: names = "" } }: PageElement) => `${id} ${names}`;

/** The first one within this element. */
export function findElement(
  element: PageElement,
  isWanted: (element: PageElement) => boolean,
): PageElement | undefined {
  for (const child of childElements(element)) {
    const found = isWanted(child) ? child : findElement(child, isWanted);
    if (found) return found;
  }
  return undefined;
}

export const MARK = "text-";

const [ELEMENT, TEXT] = [1, 3];
const BLOCKS = new Set(
  "address article aside blockquote body caption center dd details dialog dir div dl dt fieldset figcaption figure footer form h1 h2 h3 h4 h5 h6 header hgroup hr legend li main menu nav ol optgroup p pre search section summary table tbody td tfoot th thead tr ul".split(
    " ",
  ),
);
const APART = new Set(["button", "input", "label", "option", "select", "textarea"]);
const SOURCES = new Set(["a", "img", "iframe", "frame", "embed", "object"]);
const UNSEEN = new Set("canvas datalist head link meta rp script style svg template title".split(" "));
/** A link to a heading, which stands behind it while the mouse is there. */
const HEADING_LINK = /^\s*[¶§#]\s*$/;
const NUMBERS_BESIDE_CODE = /gutter|line-?(?:no|num|index)|ln-num|blob-num|numbering/i;
/** Elements within more others than this are read as parts of the last one. */
const MOST_LEVELS = 400;

/** Each picture, frame and element with texts gets an attribute of its own: the mark with its place in `elements`. */
export function readTree(
  body: PageNode,
  sheets: string,
  place: PagePlace,
): { root: PageElement; elements: PageElement[] } {
  const styleOf = readSheets(sheets);
  const root = makeElement("body", {}, undefined);
  const elements: PageElement[] = [];

  const mark = (node: PageNode, element: PageElement) => {
    node.setAttribute(`${MARK}${elements.length}`, "");
    elements.push(element);
  };

  function read(node: PageNode, holder: PageElement, level: number): void {
    for (let child = node.firstChild, next = child; child; child = next) {
      next = child.nextSibling;
      if (child.nodeType === TEXT) {
        holder.parts.push(child.data);
        if (child.data.trim() && !holder.hasText) {
          holder.hasText = true;
          if (!isInCode(holder)) mark(node, holder);
        }
      }
      if (child.nodeType !== ELEMENT) continue;
      const element = UNSEEN.has(child.localName) ? undefined : readElement(child, holder);
      if (element) read(child, level < MOST_LEVELS ? element : holder, level + 1);
      // The search for the article takes longer for each element.
      if (child.localName !== "script" && (!element || isNavigation(element))) child.remove();
    }
  }

  /** Undefined if nobody sees it. */
  function readElement(node: PageNode, parent: PageElement): PageElement | undefined {
    const attributes: PageElement["attributes"] = {};
    for (const name of node.getAttributeNames()) attributes[name] = node.getAttributeNode(name)?.value ?? "";
    const element = makeElement(node.localName, attributes, parent);
    const isNumbering = NUMBERS_BESIDE_CODE.test(attributes.class ?? "") && /^[\d\s]*$/.test(node.textContent);
    const isHeadingLink = attributes.href?.startsWith("#") && HEADING_LINK.test(node.textContent);
    if (
      isHidden(element) ||
      isNumbering ||
      isHeadingLink ||
      !applyStyle(element, `${styleOf(element)};${attributes.style ?? ""}`)
    )
      return undefined;
    if (SOURCES.has(element.name)) element.address = addressOf(element.name, attributes, place);
    if (element.name !== "a" && SOURCES.has(element.name)) mark(node, element);
    parent.parts.push(element);
    return element;
  }

  read(body, root, 0);
  return { root, elements };
}

function makeElement(name: string, attributes: PageElement["attributes"], parent?: PageElement): PageElement {
  return {
    name,
    attributes,
    classes: attributes.class?.split(/\s+/).filter(Boolean) ?? [],
    parent,
    parts: [],
    hasText: false,
    place: BLOCKS.has(name) ? "block" : APART.has(name) ? "apart" : "inline",
    isRow: false,
    keepsSpaces: name === "textarea" || (parent?.keepsSpaces ?? false),
    isArticle: false,
  };
}

/** A block of code has the mark itself, not each of its coloured words. */
const isInCode = ({ name, parent }: PageElement) =>
  name === "span" && (parent?.name === "pre" || (parent?.name === "code" && parent.parent?.name === "pre"));

function isHidden({ name, attributes, classes }: PageElement): boolean {
  if (classes.includes("mw-editsection")) return true;
  if (attributes.hidden !== undefined || (name === "dialog" && attributes.open === undefined)) return true;
  // These only count visitors.
  if (SOURCES.has(name) && [attributes.width, attributes.height].some((size) => /^[01](?:px)?$/.test(size ?? "")))
    return true;
  // Pictures of formulas are hidden from readers that speak, which get the formula.
  return attributes["aria-hidden"] === "true" && name !== "img";
}

/** Returns false if nobody sees the element. */
function applyStyle(element: PageElement, style: string): boolean {
  const { parent } = element;
  if (parent?.isRow && element.place === "inline") element.place = "apart";
  if (style === ";") return true;
  const last = (property: string) =>
    Array.from(style.matchAll(new RegExp(`(?:^|[;\\s])${property}\\s*:\\s*([^;]+)`, "gi")), ([, value]) =>
      value!.trim(),
    ).at(-1);
  const display = last("display") ?? "";
  if (/^none/.test(display) || /^(?:hidden|collapse)/.test(last("visibility") ?? "")) return false;
  element.isRow = /flex|grid/.test(display);
  if (/^(?:block|flex|grid|table$|table-row|list-item|flow-root)/.test(display)) element.place = "block";
  else if (/^(?:inline-|table-cell)/.test(display)) element.place = "apart";
  else if (/^inline/.test(display) && element.place === "block") element.place = "apart";
  const isMoved =
    /[1-9]/.test(`${last("margin-left")} ${last("margin-right")}`) || /^\S+\s+\S*[1-9]/.test(last("margin") ?? "");
  if (element.place === "inline" && (isMoved || /^(?:left|right)/.test(last("float") ?? ""))) element.place = "apart";
  const spaces = last("white-space");
  if (spaces) element.keepsSpaces = /^(?:pre|break)/.test(spaces);
  return true;
}
