// Tells controls apart that have the same role and name, such as the "Delete" of each row.
import { SAME_AS_ABOVE } from "@velmora/shared/utils/joined-cells.ts";
import { COUNT, countEach, cutEnds, findLastingParts, lastingPart, STATE } from "./lasting-texts.ts";
import { isControlRole, type PageElement, shorten } from "./page-elements.ts";
import { findAbove, findWithin, isEditableAxNode, type PageNode, textValue } from "./page-tree.ts";

const LENGTH = 60;
/** A mere number says little. */
const TELLING = /\p{L}{2}|\p{Lo}|.{4}/u;
/** As it is shown. What the agent types there must not be kept. */
const PASSWORD = /^[•●]+$/;
/** Further texts of a row don't tell more. */
const ENOUGH = 12;

/** A text by which a row is known. */
export interface Mark {
  text: string;
  /** How the agent is told. */
  name: string;
  /** What shows it. Empty if it is a tooltip. */
  nodes: readonly PageNode[];
}

/** Reads rows, cards or sections, by what tells the controls in them apart. */
export class Rows {
  readonly #kinds: ReadonlyMap<string, readonly PageElement[]>;
  readonly #rows = new Map<string, RowText[][]>();
  readonly #marks = new Map<string, Mark[][]>();
  readonly #beside = new Map<PageElement, readonly RowText[]>();

  constructor(elements: readonly PageElement[]) {
    this.#kinds = Map.groupBy(
      elements.filter(({ isControl }) => isControl),
      kindOf,
    );
  }

  /** What the agent is told. Empty if no other control has the same role and name. */
  nameOf(element: PageElement): string {
    const names = this.marksOf(element).map(({ name }) => name);
    return shorten(names.join(" "), LENGTH);
  }

  /** As few as are needed to know the row from the others, and such that last. */
  marksOf(element: PageElement): readonly Mark[] {
    const same = this.#kinds.get(kindOf(element)) ?? [];
    if (same.length < 2 || !element.isControl) return [];
    // Such as the whole date of a day in a calendar.
    const title = findTitle(element);
    if (title) return [{ text: title, name: title, nodes: [] }];
    const marks = compute(this.#marks, kindOf(element), () => markRows(this.#rowsOf(element), same));
    return marks[same.indexOf(element)]!;
  }

  /** All that the row says. */
  textsOf(element: PageElement): string[] {
    const same = this.#kinds.get(kindOf(element)) ?? [];
    const row = this.#rowsOf(element)[same.indexOf(element)] ?? [];
    return [findTitle(element), ...row.map(({ text }) => text)];
  }

  /**
   * All that stands beside it. Also known of the only one of its kind, if it is in a list or table. Not in the lines of
   * a form: they change as they are filled in, and an empty one that comes behind them says what they have said.
   */
  saidBeside(element: PageElement): readonly RowText[] {
    return compute(this.#beside, element, () => {
      const entry = findAbove(element.node, ({ role }) => role === "row" || role === "listitem");
      if (entry && findWithin(entry, ({ ax }) => isEditableAxNode(ax))) return [];
      const same = this.#kinds.get(kindOf(element)) ?? [];
      const texts = entry
        ? readTexts(entry, element.node)
        : same.length > 1 && this.#rowsOf(element)[same.indexOf(element)];
      return (texts || []).slice(0, ENOUGH);
    });
  }

  #rowsOf(element: PageElement): RowText[][] {
    return compute(this.#rows, kindOf(element), () => findRows(this.#kinds.get(kindOf(element)) ?? []));
  }
}

const kindOf = ({ role, name }: PageElement) => `${role} ${name}`;

function compute<Key, Value>(known: Map<Key, Value>, key: Key, make: () => Value): Value {
  const value = known.get(key) ?? make();
  known.set(key, value);
  return value;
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
  const isNews = (row: RowText) =>
    uses.get(meaningOf(row)) === 1 &&
    TELLING.test(lastingPart(row.text)) &&
    !findAbove(row.node, ({ role }) => role === "button");
  const rows = places.map(({ node, parts, texts, line }) => {
    // What stands in other rows of a table tells nothing of this one.
    if (line.some(isNews) || (line.length > 0 && findAbove(node, isTableRow))) return line;
    for (const part of parts) {
      const around = sinceHeading(readTexts(part, node));
      if (around.some(isNews)) return around;
    }
    return line.length > 0 ? line : texts;
  });
  if (rows.every((row) => row.some(isNews))) return rows;
  const boxes = places.map(({ node, parts }) => findBox(parts.at(-1)!, node));
  const boxUses = countEach(boxes.map((box) => box?.name ?? ""));
  return rows.map((row, index) => {
    const box = boxes[index];
    // Such as "Favourite", which says something else once it is ticked.
    if (!box || boxUses.get(box.name) !== 1 || STATE.test(box.name)) return row;
    return [...row, { text: box.name, node: box, isInControl: false, isBelow: false }];
  });
}

const BOX = /^(?:checkbox|radio|switch)$/;

/**
 * The words beside a checkbox are its name, and not in the tree themselves. But they may be all that a row says. Several
 * in one part of the page are choices, which come and go.
 */
function findBox(part: PageNode, control: PageNode): PageNode | undefined {
  const find = (node: PageNode): PageNode[] => (BOX.test(node.role) ? [node] : node.children.flatMap(find));
  const [box, ...others] = find(part);
  return others.length === 0 && box !== control ? box : undefined;
}

const isTableRow = ({ role }: PageNode) => role === "row";

/** `same` are the controls in the rows. */
function markRows(rows: readonly RowText[][], same: readonly PageElement[]): Mark[][] {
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
  const own = rows.map((row) => row.filter(isOwn).slice(0, ENOUGH));

  const readKnown = findLastingParts(own.flatMap((row) => row.map(({ text }) => text)));
  const isUnique = ({ text }: RowText) => TELLING.test(lastingPart(text)) && uses.get(text) === 1;
  const isLasting = ({ text }: RowText) => !STATE.test(text) && readKnown(text) === lastingPart(text);
  /** In how many rows the text in this place is one of its own, as names are, but not what is said of them. */
  const columns = countInRows(own.map((row) => row.filter(isUnique).map((text) => columnOf(text, row))));
  const worthOf = (text: RowText, row: RowText[]) => columns.get(columnOf(text, row))! + (isLasting(text) ? count : 0);

  const tells = (read: (text: string) => string) => {
    const beginnings = own.map((row) => row.map((_, last) => readAll(row.slice(0, last + 1), read)));
    const beginningUses = countInRows(beginnings);
    return (index: number) => {
      const last = beginnings[index]!.findIndex((text) => beginningUses.get(text) === 1 && TELLING.test(text));
      return last < 0 ? undefined : own[index]!.slice(0, last + 1).map((text) => mark(text, read));
    };
  };
  const [byLasting, byAll] = [tells(lastingPart), tells((text) => text)];
  return own.map((row, index) => {
    const [best] = row.filter(isUnique).sort((one, other) => worthOf(other, row) - worthOf(one, row));
    if (best) return [mark(best, readKnown)];
    const marks = byLasting(index) ?? byAll(index) ?? row.map((text) => mark(text, lastingPart));
    return marks.filter(({ text }) => text !== "");
  });
}

const readAll = (row: readonly RowText[], read: (text: string) => string) =>
  row.flatMap(({ text }) => read(text) || []).join(" ");

const mark = ({ text, node }: RowText, read: (text: string) => string): Mark => ({
  text: read(text),
  name: read(text) === text ? text : cutEnds(text),
  nodes: [node, ...node.pieces],
});

/** The place of a text among the others of its row, as far as it can be told. */
function columnOf({ node }: RowText, row: readonly RowText[]): string {
  const cell = findAbove(node, ({ parent }) => parent !== null && isTableRow(parent));
  if (cell) return String(cell.parent!.children.indexOf(cell));
  const lookOf = ({ frame, backendNodeId }: PageNode) => frame.facts.lookAround(backendNodeId);
  const alike = row.filter((other) => lookOf(other.node) === lookOf(node));
  return `${lookOf(node)} ${alike.findIndex((other) => other.node === node)}`;
}

// --- Texts -----------------------------------------------------------------------------------------------------------

interface RowText {
  text: string;
  node: PageNode;
  isInControl: boolean;
  /** Whether it comes after the control. */
  isBelow: boolean;
}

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
    const text = node.role === "statictext" ? node.name : node.role === "textbox" ? textValue(node.ax.value) : "";
    const isOwn = text !== control.name && text !== SAME_AS_ABOVE && !PASSWORD.test(text);
    if (text.trim() && isOwn) texts.push({ text: text.trim(), node, isInControl, isBelow });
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
