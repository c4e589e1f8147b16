// Tells controls apart that have the same role and name, such as the "Delete" of each row.
import { isControlRole, type PageElement, shorten } from "./page-elements.ts";
import type { PageNode } from "./page-tree.ts";

const LENGTH = 60;
/** A mere number says little, so what follows it is added. */
const TELLING_LENGTH = 4;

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
    describe(same, texts);
    // Such as the whole date of a day in a calendar.
    for (const element of same) texts.set(element, findTitle(element) || (texts.get(element) ?? ""));
  }
  return texts;
}

function findTitle({ node, name, role }: PageElement): string {
  const { clickTarget, tooltip } = node.frame.facts;
  const target = role === "text" ? clickTarget(node.backendNodeId) : undefined;
  const title = target === undefined ? "" : tooltip(target);
  return title === name ? "" : title;
}

function describe(same: readonly PageElement[], found: Map<PageElement, string>): void {
  /** How many of them lie in a part of the page. */
  const counts = new Map<PageNode, number>();
  for (const { node } of same) {
    for (let at: PageNode | null = node; at; at = at.parent) counts.set(at, (counts.get(at) ?? 0) + 1);
  }
  const own = same.map((element) => {
    let part = element.node;
    while (part.parent && counts.get(part.parent) === 1) part = part.parent;
    return readTexts(part, element.node);
  });
  const uses = countEach(own.flatMap((texts) => [...new Set(texts.map(({ text }) => text))]));
  // Not by what stands in most rows, such as their other buttons.
  const isOwn = ({ text, isInControl }: RowText) => !isInControl || uses.get(text)! <= own.length / 2;
  const rows = own.map((texts) => texts.filter(isOwn).map(({ text }) => text));
  const beginnings = rows.map((texts) => texts.map((_, last) => texts.slice(0, last + 1).join(" ")));
  const beginningUses = countEach(beginnings.flat());
  for (const [index, element] of same.entries()) {
    const isTelling = (text: string) => beginningUses.get(text) === 1 && text.length >= TELLING_LENGTH;
    const row = beginnings[index]!.find(isTelling) ?? beginnings[index]!.at(-1);
    if (row) found.set(element, shorten(row, LENGTH));
  }
}

const ENOUGH = 12;

function countEach(texts: readonly string[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}

interface RowText {
  text: string;
  isInControl: boolean;
}

/** The first texts in a part of the page, with what its fields hold, but without the control itself. */
function readTexts(part: PageNode, control: PageNode): RowText[] {
  const texts: RowText[] = [];
  function visit(node: PageNode, isInControl: boolean): void {
    if (node === control || texts.length >= ENOUGH) return;
    const text =
      node.role === "statictext" ? node.name : node.role === "textbox" ? String(node.ax.value?.value ?? "") : "";
    if (text.trim() && text !== control.name) texts.push({ text: text.trim(), isInControl });
    if (node.role === "textbox") return;
    for (const child of node.children) visit(child, isInControl || isControlRole(node.role));
  }
  visit(part, false);
  return texts;
}
