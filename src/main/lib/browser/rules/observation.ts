// Chooses what the agent sees of a page, and how it is written.
import { type ElementState, isControlRole, type PageElement, shorten } from "./page-elements.ts";
import { findAbove } from "./page-tree.ts";
import type { Rows } from "./same-names.ts";

const ELEMENTS = { min: 20, standard: 240, max: 400 };
/** Shorter ones are repeated. */
const SHORT_OPTIONS = 20;
const NAME_LENGTH = { control: 160, text: 400 };

/** What only can be read has no reference. */
export interface ObservedElement extends ElementState {
  ref?: string;
  /** In place of `options` that an element before it has, too. */
  sameOptionsAs?: string;
  /** Absent for a text. */
  role?: string;
  name?: string;
  text?: string;
  /** A text beside it, if there are others with the same role and name. */
  in?: string;
  editable?: true;
}

export function resolveBrowserObserveMaxElements(requested = ELEMENTS.standard): number {
  if (!Number.isFinite(requested)) throw new Error("maxElements 必须是有限数字。");
  return Math.min(Math.max(Math.floor(requested), ELEMENTS.min), ELEMENTS.max);
}

/**
 * In the order of the page, except that an open dialog comes first. If there are too many, controls are preferred, but a
 * third of the space is kept for text.
 */
export function chooseElements(elements: readonly PageElement[], limit: number): PageElement[] {
  const isInDialog = ({ node }: PageElement) => isDialog(node.role) || findAbove(node, ({ role }) => isDialog(role));
  const ordered = [...elements.filter(isInDialog), ...elements.filter((element) => !isInDialog(element))];
  if (ordered.length <= limit) return ordered;
  const isPreferred = ({ isControl, role }: PageElement) => isControl && role !== "text";
  const texts = ordered.filter((element) => !isPreferred(element));
  const room = Math.max(Math.ceil((2 * limit) / 3), limit - texts.length);
  const controls = ordered.filter(isPreferred).slice(0, room);
  const chosen = new Set([...controls, ...texts.slice(0, limit - controls.length)]);
  return ordered.filter((element) => chosen.has(element));
}

/** The references are given later. */
export function describeElements(chosen: readonly PageElement[], rows: Rows): ObservedElement[] {
  return chosen.map((element) => {
    const { role, name, editable, state } = element;
    const row = rows.nameOf(element);
    if (role === "text") return { text: shorten(name, NAME_LENGTH.text), ...(row && { in: row }) };
    const described: ObservedElement = { role };
    if (name) described.name = shorten(name, NAME_LENGTH[isControlRole(role) ? "control" : "text"]);
    if (row) described.in = row;
    if (editable && !["textbox", "searchbox"].includes(role)) described.editable = true;
    return Object.assign(described, state);
  });
}

/** Lists and forms often have the same choice in each row. */
export function shareOptions(elements: readonly ObservedElement[]): ObservedElement[] {
  const owners = new Map<string, string>();
  return elements.map((element) => {
    const { ref, options, ...rest } = element;
    const text = JSON.stringify(options) ?? "";
    if (!ref || text.length < SHORT_OPTIONS) return element;
    const owner = owners.get(text);
    if (owner) return { ref, ...rest, sameOptionsAs: owner };
    owners.set(text, ref);
    return element;
  });
}

function isDialog(role: string): boolean {
  return role === "dialog" || role === "alertdialog";
}
