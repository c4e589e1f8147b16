// Tells controls apart that have the same role and name, such as the "Delete" of each row.
import { type PageElement, shorten } from "./page-elements.ts";
import type { PageNode } from "./page-tree.ts";

const LENGTH = 60;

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
  const beginnings = own.map((texts) => texts.map((_, last) => texts.slice(0, last + 1).join(" ")));
  const uses = new Map<string, number>();
  for (const text of beginnings.flat()) uses.set(text, (uses.get(text) ?? 0) + 1);
  for (const [index, element] of same.entries()) {
    const row = beginnings[index]!.find((text) => uses.get(text) === 1) ?? beginnings[index]!.at(-1);
    if (row) found.set(element, shorten(row, LENGTH));
  }
}

const ENOUGH = 12;

/** The first texts in a part of the page, with what its fields hold, but without the control itself. */
function readTexts(part: PageNode, control: PageNode): string[] {
  const texts: string[] = [];
  function visit(node: PageNode): void {
    if (node === control || texts.length >= ENOUGH) return;
    const text =
      node.role === "statictext" ? node.name : node.role === "textbox" ? String(node.ax.value?.value ?? "") : "";
    if (text.trim() && text !== control.name) texts.push(text.trim());
    if (node.role !== "textbox") node.children.forEach(visit);
  }
  visit(part);
  return texts;
}
