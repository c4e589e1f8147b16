// Leaves out the menus of a page: links with short names and hardly anything beside them.
import { type Amount, amountOf, listsThings } from "./page-amounts.ts";
import { readTable } from "./page-table.ts";
import { isElement, isNavigation, type PageElement, type PagePart, signsOf, textOf } from "./page-tree.ts";

const NAMES = /(?:^|[-_\s])(?:nav|navbar|menu|breadcrumbs?|crumbs?|tabbar|toolbar|share|social)(?:$|[-_\s])/i;
const PEOPLE = /author|byline|writer|editor|creator|(?<!re)source|meta(?!l)/i;
const PEOPLE_TEXT = /^\s*(?:作者|记者|编辑|来源|by\b)/i;
/** Where the visitor is, and whom the page can be sent to. */
const PLACE_TEXT =
  /^\s*(?:(?:您|你|现在|当前|目前|所在).{0,3}位置|分享(?:到|至)?|you are here|share(?: this| on)?)\s*[：:]/i;
/** What a customer chooses from, such as colours and sizes. */
const CHOICES =
  /(?:^|[-_\s])(?:sku|props?|attrs?|specs?|choose|variants?|options?|swatch(?:es)?|colou?rs?|sizes?)(?:$|[-_\s])/i;
const SHORT_TEXT = 40;
/** What changes how the page looks, or sends it to other people. */
const SCRIPT = /^javascript:(?!\s*(?:void|;|$))/i;
const SHARING = /[/.]share[/.?]|sharer?\.php|\/intent\/|connect\.qq\.com\/widget/i;
const CONTROL =
  /^(?:复制(?:代码)?|打印(?:本页)?|关闭(?:窗口)?|返回顶部|分享|收藏|举报|回复|编辑|搜索|copy|search|share|print|reply)$/i;
const LONGEST_CONTROL = 15;

export const isChoice = (element: PageElement) => CHOICES.test(signsOf(element));

/** Leaves out links and buttons that only do something with the page. */
export function dropControls(element: PageElement): void {
  if (!element.amount?.linkCount) return;
  element.parts = element.parts.filter((part) => !isElement(part) || !isControl(part));
  for (const part of element.parts) if (isElement(part)) dropControls(part);
}

function isControl({ name, attributes: { href = "" }, amount, parts }: PageElement): boolean {
  if (!/^(?:a|button)$/.test(name) || !amount || amount.article > 0 || amount.text > LONGEST_CONTROL) return false;
  return SCRIPT.test(href) || SHARING.test(href) || CONTROL.test(parts.map(textOf).join("").trim());
}

/** `mayHoldLists` is false where even a list with longer names only leads to other pages. */
export function dropMenus(element: PageElement, mayHoldLists = true, isInList = false): void {
  const { linkCount = 0, article = 0 } = element.amount ?? {};
  if (linkCount === 0 || isChoice(element) || (article === 0 && element.name === "table" && readTable(element))) return;
  // Short lists in a list that is no menu itself belong to it, such as the sections of a manual's chapter.
  const isList = /^[uo]l$/.test(element.name) && !NAMES.test(signsOf(element));
  const isWhole = isInList || (mayHoldLists && article === 0 && isList);
  const isEntry = ({ name }: PageElement) => isWhole && /^(?:[uo]l|li)$/.test(name);
  const kept: PagePart[] = [];
  let line: PagePart[] = [];
  const endLine = () => {
    if (!isMenu(line, signsOf(element), isWhole)) kept.push(...line);
    line = [];
  };
  for (const part of element.parts) {
    if (isElement(part) && part.place === "block") {
      endLine();
      if (!isMenuElement(part, isEntry(part))) kept.push(part);
    } else line.push(part);
  }
  endLine();
  element.parts = kept;
  for (const part of kept) if (isElement(part)) dropMenus(part, mayHoldLists, isEntry(part));
}

function isMenuElement(element: PageElement, isInList: boolean): boolean {
  const { text, links, hasFile } = element.amount!;
  return (isNavigation(element) && !hasFile && links > text / 2) || isMenu([element], signsOf(element), isInList);
}

function isMenu(parts: readonly PagePart[], signs: string, isInList: boolean): boolean {
  const amount = amountOf(parts);
  const { text, links, linkCount, article, hasFile } = amount;
  const isNamed = NAMES.test(signs);
  // On a short page, all of it may count as the article.
  if ((article > 0 && !isNamed) || hasFile || linkCount === 0 || PEOPLE.test(signs) || CHOICES.test(signs))
    return false;
  if (text - links < SHORT_TEXT && PLACE_TEXT.test(parts.map(textOf).join(""))) return true;
  return (isNamed || !isInList) && hasShortLinks(amount, isNamed) && !PEOPLE_TEXT.test(parts.map(textOf).join(""));
}

function hasShortLinks(amount: Amount, isNamed: boolean): boolean {
  const { text, links, longLinks, linkCount } = amount;
  if (listsThings(amount) && !isNamed) return false;
  return linkCount >= (isNamed ? 1 : 3) && links >= text * 0.7 && longLinks < links * (isNamed ? 0.6 : 0.3);
}
