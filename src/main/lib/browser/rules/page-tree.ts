// The accessibility trees of a page and its frames as one tree, in the order in which a person reads the page.
import type { DomFacts } from "./dom-facts.ts";

/** The form of the protocol. */
export interface AxNode {
  nodeId?: string;
  childIds?: string[];
  backendDOMNodeId?: number;
  ignored?: boolean;
  role?: AxValue | string;
  name?: AxValue | string;
  value?: AxValue;
  description?: AxValue;
  properties?: { name: string; value?: AxValue }[];
}

interface AxValue {
  value?: unknown;
  relatedNodes?: { backendDOMNodeId: number }[];
}

/** A frame of another site. The protocol reaches it separately, and gives positions only within it. */
export interface FrameProcess {
  id: string;
  /** The element that contains the frame. */
  owner: { backendNodeId: number; process?: FrameProcess };
}

export interface FrameTree {
  nodes: readonly AxNode[];
  facts: DomFacts;
  process?: FrameProcess;
  /** The frames in it, by the elements that contain them. Null for a frame that hasn't answered. */
  frames: ReadonlyMap<number, FrameTree | null>;
}

export interface PageNode {
  ax: AxNode;
  /** In lower case. Empty for what has no meaning of its own. */
  role: string;
  name: string;
  backendNodeId: number;
  frame: FrameTree;
  parent: PageNode | null;
  children: PageNode[];
  /** The texts that go on with this one, and are part of its name. */
  pieces: PageNode[];
}

/** Returns the roots, of which a page usually has one. */
export function joinTrees(frame: FrameTree, owner: PageNode | null = null): PageNode[] {
  const byId = new Map(frame.nodes.map((ax) => [ax.nodeId, ax]));
  const inner = new Set(frame.nodes.flatMap(({ childIds = [] }) => childIds));

  function toNode(ax: AxNode, parent: PageNode | null): PageNode {
    // A text that only a style adds, such as an icon, stands for the element that has this style.
    const backendNodeId = ax.backendDOMNodeId ?? parent?.parent?.backendNodeId ?? 0;
    // The browser takes some tables for a mere layout, and may be wrong.
    const role = textValue(ax.role)
      .toLowerCase()
      .replace(/^layout(?:table(?=.))?/, "");
    const node: PageNode = {
      ax,
      role: ax.ignored || role === "none" ? "" : role,
      name: textValue(ax.name),
      backendNodeId,
      frame,
      parent,
      children: [],
      pieces: [],
    };
    for (const id of ax.childIds ?? []) {
      const child = byId.get(id);
      if (child) node.children.push(toNode(child, node));
    }
    const within = frame.frames.get(backendNodeId);
    if (within) node.children.push(...joinTrees(within, node));
    return node;
  }
  return frame.nodes.filter(({ nodeId }) => !nodeId || !inner.has(nodeId)).map((ax) => toNode(ax, owner));
}

/** Whether an element can be seen, if only behind a dialog. */
export function isThere(frame: FrameTree | null, place: { backendNodeId: number; process?: FrameProcess }): boolean {
  if (!frame) return false;
  const isOwn = frame.process?.id === place.process?.id && frame.facts.isThere(place.backendNodeId);
  return isOwn || [...frame.frames.values()].some((inner) => isThere(inner, place));
}

/** The elements of the frames around it, from the inside out. */
export function framesAround({ frame, parent }: PageNode): FrameProcess["owner"][] {
  let owner = parent;
  while (owner?.frame === frame) owner = owner.parent;
  if (!owner) return [];
  return [{ backendNodeId: owner.backendNodeId, process: owner.frame.process }, ...framesAround(owner)];
}

export function isFrame(ax: AxNode): boolean {
  return textValue(ax.role).startsWith("Iframe");
}

/** Fields for a date or a time. Typing only reaches one of their parts. */
export function isDateAxNode(ax: AxNode): boolean {
  return ["date", "datetime", "inputtime"].includes(textValue(ax.role).toLowerCase());
}

export function isEditableAxNode(ax: AxNode): boolean {
  if (isDateAxNode(ax) || ["textbox", "searchbox"].includes(textValue(ax.role).toLowerCase())) return true;
  // The protocol's value is the kind of editing: plain text or rich text.
  const value = readProperty(ax, "editable");
  return value === true || (typeof value === "string" && value !== "" && value !== "false");
}

/** Some of the protocol's states are texts, since they can also be "mixed". */
export function hasState(ax: AxNode, name: string): boolean {
  const value = readProperty(ax, name);
  return value === true || value === "true";
}

export function readProperty({ properties }: AxNode, name: string): unknown {
  return properties?.find((property) => property.name === name)?.value?.value;
}

/** The elements whose text is the name of this one. */
export function labelsOf({ properties }: AxNode): number[] {
  const labels = properties?.find(({ name }) => name === "labelledby")?.value?.relatedNodes ?? [];
  return labels.map(({ backendDOMNodeId }) => backendDOMNodeId);
}

/** What a field holds. If it has several lines, they stay as they are, so that none is lost when it is changed. */
export function fieldValue(ax: AxNode): string {
  const text = String(ax.value?.value ?? "").trimEnd();
  if (!text.includes("\n")) return textValue(ax.value);
  // An editor's paragraphs are two lines apart, and become more with every change if they are told so.
  const isRich = readProperty(ax, "editable") === "richtext";
  return isRich ? text.replace(/\n+/g, ({ length }) => (length > 2 ? "\n\n" : "\n")) : text;
}

/** In one line. The symbols of icon fonts are left out. */
export function textValue(value: AxValue | string | undefined): string {
  const text = typeof value === "string" ? value : value?.value;
  if (typeof text === "number") return String(text);
  return typeof text === "string"
    ? text
        .replace(/\p{Co}/gu, "")
        .replace(/\s+/g, " ")
        .trim()
    : "";
}

export function findAbove(node: PageNode, isWanted: (node: PageNode) => boolean): PageNode | null {
  let at = node.parent;
  while (at && !isWanted(at)) at = at.parent;
  return at;
}

export function findWithin(node: PageNode, isWanted: (node: PageNode) => boolean): PageNode | undefined {
  for (const child of node.children) {
    const found = isWanted(child) ? child : findWithin(child, isWanted);
    if (found) return found;
  }
  return undefined;
}
