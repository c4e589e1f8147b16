// Tells controls apart that have the same role and name, such as the "Delete" of each row.
import { isControlRole, type PageElement, shorten } from "./page-elements.ts";
import { findAbove, type PageNode } from "./page-tree.ts";

const LENGTH = 60;
/** A mere number says little, so what follows it is added. Not to a name, since it may be a clock that goes on. */
const TELLING = /\p{L}{2}|.{4}/u;

/**
 * For each control that isn't the only one of its kind: the text of its row, card or section, as far as it is needed to
 * know it from the others.
 */
export function findRowTexts(elements: readonly PageElement[]): Map<PageElement, string> {
  const texts = new Map<PageElement, string>();
  const kinds = Map.groupBy(
    elements.filter(({ isControl }) => isControl),
    ({ role, name }) => `${role} ${name}`,
  );
  for (const same of kinds.values()) {
    if (same.length < 2) continue;
    for (const [index, row] of nameRows(findRows(same), same).entries()) {
      const element = same[index]!;
      // Such as the whole date of a day in a calendar.
      texts.set(element, shorten(findTitle(element) || (row ?? ""), LENGTH));
    }
  }
  return texts;
}

/** Whether a control still stands in the row that was told by this text. `same` are those with its role and name. */
export function isInRow(element: PageElement, row: string, same: readonly PageElement[]): boolean {
  const present = `${findTitle(element)} ${join(findRows(same)[same.indexOf(element)]!)}`;
  const words = `${present} ${lastingPart(present)}`.split(" ");
  // The last one may have been shortened.
  const isPresent = (word: string) =>
    word.endsWith("…") ? words.some((each) => each.startsWith(word.slice(0, -1))) : words.includes(word);
  return row.split(" ").every((word) => !word || isPresent(word));
}

/**
 * Whether these controls still stand in the rows that were told, of which only the clocks have gone on, by so many
 * seconds. In a list that has lost a row, other times stand beside them too, but not all by the same amount.
 */
export function haveClocksGoneOn(
  told: readonly { element: PageElement | undefined; row: string }[],
  same: readonly PageElement[],
  seconds: number,
): boolean {
  const rows = findRows(same);
  const moves = told.map(({ element, row }) => {
    const present = element && rows[same.indexOf(element)];
    return present ? moveOfClock(row, join(present).split(" ")) : Number.NaN;
  });
  const [first = Number.NaN] = moves;
  const isInTime = Math.abs(Math.abs(first) - seconds) <= CLOCK_ERROR;
  return isInTime && moves.length > 1 && moves.every((move) => Math.abs(move - first) <= 1);
}

/** In seconds. Not a number if something else is different in the row. */
function moveOfClock(row: string, words: readonly string[]): number {
  let move = 0;
  for (const told of row.split(" ").filter((word) => !words.includes(word))) {
    const [before] = told.match(CLOCK) ?? [];
    const word = words.find((each) => each.replace(CLOCK, "") === told.replace(CLOCK, ""));
    const [now] = word?.match(CLOCK) ?? [];
    if (!before || !now) return Number.NaN;
    move = readClock(now) - readClock(before);
  }
  return move;
}

/** What a text is known by when prices, times and counts in it have changed: all of it if others would be the same. */
export function findLastingParts(texts: readonly string[]): (text: string) => string {
  const uses = countEach([...new Set(texts)].map(lastingPart));
  return (text) => {
    const part = lastingPart(text);
    return part && uses.get(part) === 1 ? part : text;
  };
}

/** Whether a control still has the name that it had so many seconds ago, but for what goes on by itself. */
export function isSameName(name: string, told: { name: string; lastingName: string }, seconds: number): boolean {
  if (lastingPart(name) === told.lastingName) return true;
  const [times, toldTimes] = [name, told.name].map((text) => (text.match(CLOCK) ?? []).map(readClock));
  const hasGoneOn = (time: number, index: number) => {
    const moved = Math.abs(time - toldTimes![index]!);
    return moved === 0 || Math.abs(moved - seconds) <= CLOCK_ERROR;
  };
  return name.replace(CLOCK, "") === told.name.replace(CLOCK, "") && times!.every(hasGoneOn);
}

function findTitle({ node, name, role }: PageElement): string {
  const { clickTarget, tooltip } = node.frame.facts;
  const target = role === "text" ? clickTarget(node.backendNodeId) : undefined;
  const title = target === undefined ? "" : tooltip(target);
  return title === name ? "" : title;
}

/**
 * By what stands on the control's own line. Where that says too little, as the price in a card, by the nearest part of
 * the page around the control that says more.
 */
function findRows(same: readonly PageElement[]): RowText[][] {
  /** How many of them lie in a part of the page. */
  const counts = new Map<PageNode, number>();
  for (const { node } of same) for (const part of pathOf(node)) counts.set(part, (counts.get(part) ?? 0) + 1);
  const places = same.map(({ node }) => {
    const parts = pathOf(node).filter((part) => counts.get(part) === 1);
    const texts = readTexts(parts.at(-1)!, node);
    return { node, parts, texts, line: texts.length > 0 ? keepLine(parts) : findLine(parts.at(-1)!, node, same) };
  });
  // Other controls with a mere count in them, such as "5 comments", say the same in each row.
  const meaningOf = ({ text, isInControl }: RowText) => text.replace(isInControl ? /\d+/g : COUNT, "0");
  const uses = countEach(places.flatMap(({ texts }) => [...new Set(texts.map(meaningOf))]));
  const isNews = (row: RowText) => uses.get(meaningOf(row)) === 1 && !isPriceOrDate(row.text);
  return places.map(({ node, parts, texts, line }) => {
    // What stands in other rows of a table tells nothing of this one.
    if (line.some(isNews) || (line.length > 0 && findAbove(node, isTableRow))) return line;
    for (const part of parts) {
      const around = sinceHeading(readTexts(part, node));
      if (around.some(isNews)) return around;
    }
    return line.length > 0 ? line : texts;
  });
}

const isTableRow = ({ role }: PageNode) => role === "row";

/** As much of each row as is needed to know it from the others. `same` are the controls in them. */
function nameRows(rows: readonly RowText[][], same: readonly PageElement[]): (string | undefined)[] {
  const places = same.map(({ node }) => findAbove(node, isTableRow) ?? node);
  const count = new Set(places).size;
  /** Several controls in one row count once. */
  const countInRows = (texts: readonly (readonly string[])[]) =>
    countEach(
      [...Map.groupBy(texts.keys(), (index) => places[index]).values()].flatMap((indexes) => [
        ...new Set(indexes.flatMap((index) => texts[index]!)),
      ]),
    );
  const uses = countInRows(rows.map((row) => row.map(({ text }) => text)));
  // Not by what stands in most rows, such as their other buttons.
  const isOwn = ({ text, isInControl }: RowText) => !isInControl || uses.get(text)! <= Math.max(1, count / 2);
  const beginnings = rows.map((row) => {
    const texts = row.filter(isOwn).slice(0, ENOUGH);
    return texts.map((_, last) => join(texts.slice(0, last + 1)));
  });
  const tells = (read: (text: string) => string) => {
    const beginningUses = countInRows(beginnings.map((own) => own.map(read)));
    return (text: string) => read(text) !== "" && beginningUses.get(read(text)) === 1 && TELLING.test(text);
  };
  const [isLasting, isTelling] = [tells(lastingPart), tells((text) => text)];
  return beginnings.map((own) => own.find(isLasting) ?? own.find(isTelling) ?? own.at(-1));
}

const ENOUGH = 12;

function countEach(texts: readonly string[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

const NUMBERS = "[\\s\\p{P}\\p{S}]|\\d(?:\\s?(?:[年月日号时分秒点元块]|[ap]m))?|CNY|RMB|USD|EUR";
const DAYS = "(?:mon|tue(?:s)?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?|(?:周|星期)[一二三四五六日天]";
const DATE_WORDS = "[上下]午|[今昨明]天|(?:天|小时|分钟|个月)前";
const MONTHS =
  "jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|(?:sept?|oct|nov|dec)(?:o?(?:em)?ber)?";
const PRICE_OR_DATE = new RegExp(`^(?:${NUMBERS}|${DAYS}|${DATE_WORDS}|${MONTHS})*$`, "iu");

/** An order's number, which has no other signs in it, does tell. */
function isPriceOrDate(text: string): boolean {
  return PRICE_OR_DATE.test(text) && !/^\d+$/.test(text);
}

/** What counts the time, or something at the end of a name. */
const COUNT = /\d+(?=\s*(?:秒|分钟|小时|(?:s|secs?|seconds?|m|mins?|minutes?|hours?)\b))|(?<=[(（])\d+(?=[)）]$)/gi;
const CLOCK = /\d+(?::\d\d)+|\d+(?=\s*(?:秒|s\b))/g;
const CLOCK_ERROR = 3;

const readClock = (clock: string) => clock.split(":").reduce((sum, part) => sum * 60 + Number(part), 0);

function lastingPart(text: string): string {
  const words = text.replace(COUNT, "").split(" ");
  return words.filter((word) => word && !isPriceOrDate(word)).join(" ");
}

// --- Texts -----------------------------------------------------------------------------------------------------------

interface RowText {
  text: string;
  node: PageNode;
  isInControl: boolean;
  /** Whether it comes after the control. */
  isBelow: boolean;
}

const join = (texts: readonly RowText[]) => texts.map(({ text }) => text).join(" ");

/** From the node itself to the root. */
function pathOf(node: PageNode): PageNode[] {
  const path: PageNode[] = [];
  for (let at: PageNode | null = node; at; at = at.parent) path.push(at);
  return path;
}

/** The texts in a part of the page, with what its fields hold, but without the control itself. */
function readTexts(part: PageNode, control: PageNode): RowText[] {
  const texts: RowText[] = [];
  let isBelow = false;
  function visit(node: PageNode, isInControl: boolean): void {
    isBelow ||= node === control;
    if (node === control) return;
    const text =
      node.role === "statictext" ? node.name : node.role === "textbox" ? String(node.ax.value?.value ?? "") : "";
    if (text.trim() && text !== control.name) texts.push({ text: text.trim(), node, isInControl, isBelow });
    if (node.role === "textbox") return;
    for (const child of node.children) visit(child, isInControl || isControlRole(node.role));
  }
  visit(part, false);
  return texts;
}

/** Several things in one part of a page each begin with their heading. */
function sinceHeading(texts: RowText[]): RowText[] {
  const isHeading = ({ node, isBelow }: RowText) => !isBelow && findAbove(node, ({ role }) => role === "heading");
  return texts.slice(Math.max(0, texts.findLastIndex(isHeading)));
}

/** What isn't higher than so many lines can be a single row, such as a name above a file's size. */
const ROW_LINES = 6;

/** What stands beside the first of these parts, which lie within each other. Not what is in other columns of the page. */
function keepLine(parts: readonly PageNode[]): RowText[] {
  const control = parts[0]!;
  const isRow = (part: PageNode) => heightOf(part) <= ROW_LINES * heightOf(control);
  const row = parts.find(isTableRow);
  const inRow = row ? readTexts(row, control) : [];
  if (inRow.length > 0) return inRow;
  for (const part of parts.slice(Math.max(0, parts.findLastIndex(isRow)))) {
    const texts = readTexts(part, control);
    const beside = texts.filter(({ node }) => isOnLine(node, control));
    if (beside.length === 0) continue;
    const blocks = new Set(beside.map(({ node }) => blockOf(node, control)).filter(isRow));
    return texts.filter((text) => beside.includes(text) || blocks.has(blockOf(text.node, control)));
  }
  return [];
}

/** The largest part around a text that doesn't contain the control. */
function blockOf(node: PageNode, control: PageNode): PageNode {
  const around = new Set(pathOf(control));
  return pathOf(node).findLast((part) => !around.has(part))!;
}

/** For a control that isn't the only one in its row, or has a part of its own, as in a fixed column of a table. */
function findLine(part: PageNode, control: PageNode, same: readonly PageElement[]): RowText[] {
  const row = findAbove(control, isTableRow);
  const inRow = row ? readTexts(row, control) : [];
  if (inRow.length > 0) return inRow;
  if (same.some(({ node }) => node !== control && isOnLine(node, control))) return [];
  const table = findAbove(control, ({ role }) => /grid$|^table$/.test(role));
  for (const around of [part.parent, table]) {
    const line = around ? readTexts(around, control).filter(({ node }) => isOnLine(node, control)) : [];
    if (line.length > 0) return line;
  }
  return [];
}

function isOnLine(node: PageNode, control: PageNode): boolean {
  const [own, other] = [linesOf(control), linesOf(node)];
  if (!own || !other || node.frame !== control.frame) return false;
  const shared = Math.min(own.bottom, other.bottom) - Math.max(own.top, other.top);
  return shared > Math.min(heightOf(control), heightOf(node)) / 2;
}

const linesOf = ({ frame, backendNodeId }: PageNode) => frame.facts.lines(backendNodeId);

function heightOf(node: PageNode): number {
  const { top = 0, bottom = Number.POSITIVE_INFINITY } = linesOf(node) ?? {};
  return bottom - top;
}
