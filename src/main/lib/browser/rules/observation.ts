// Chooses what the agent sees of a page's accessibility tree: how deep it is read, which nodes are included, and in
// which order.

const ELEMENTS = { min: 20, standard: 240, max: 400 };
export const FIND_DEPTH = 16;

const INTERACTIVE_AX_ROLES = new Set([
  "button",
  "checkbox",
  "combobox",
  "gridcell",
  "link",
  "listbox",
  "menuitem",
  "menuitemcheckbox",
  "menuitemradio",
  "option",
  "radio",
  "searchbox",
  "slider",
  "spinbutton",
  "switch",
  "tab",
  "textbox",
  "treeitem",
]);
const LISTED_WITHOUT_NAME = ["button", "textbox", "link", "checkbox", "combobox"];

/** The form of the protocol. */
export interface AxNode {
  backendDOMNodeId?: number;
  role?: AxValue | string;
  name?: AxValue | string;
  properties?: { name: string; value?: AxValue }[];
}

interface AxValue {
  value?: unknown;
}

export interface BrowserObservationCandidate {
  backendNodeId: number;
  role: string;
  name: string;
  editable: boolean;
}

export function resolveBrowserObserveMaxElements(requested = ELEMENTS.standard): number {
  if (!Number.isFinite(requested)) throw new Error("maxElements 必须是有限数字。");
  return Math.min(Math.max(Math.floor(requested), ELEMENTS.min), ELEMENTS.max);
}

export function resolveBrowserObserveAxDepth(limit: number): number {
  return limit > ELEMENTS.standard ? FIND_DEPTH : 8;
}

export function browserObservationNameLimit(role: string): number {
  return isInteractiveAxRole(role) ? 160 : 80;
}

/** In the tree's order, with their names unshortened. */
export function collectCandidates(nodes: readonly AxNode[]): BrowserObservationCandidate[] {
  return nodes.flatMap((node) => {
    const backendNodeId = node.backendDOMNodeId;
    const [role, name, editable] = [textValue(node.role), textValue(node.name), isEditableAxNode(node)];
    const isWorthListing = name !== "" || editable || LISTED_WITHOUT_NAME.includes(role);
    return backendNodeId && role && isWorthListing ? { backendNodeId, role, name, editable } : [];
  });
}

/** Elements that can be used come first, but a third of the space is kept for text. */
export function prioritizeBrowserObservationCandidates(
  candidates: readonly BrowserObservationCandidate[],
  limit: number,
): BrowserObservationCandidate[] {
  const isInteractive = ({ editable, role }: BrowserObservationCandidate) => editable || isInteractiveAxRole(role);
  const interactive = candidates.filter(isInteractive).slice(0, Math.ceil((2 * limit) / 3));
  const context = candidates.filter((candidate) => !isInteractive(candidate));
  return [...interactive, ...context.slice(0, limit - interactive.length)];
}

export function isEditableAxNode(node: AxNode): boolean {
  return ["textbox", "searchbox"].includes(textValue(node.role).toLowerCase()) || axPropertyEditable(node);
}

export function axPropertyBoolean(node: AxNode, name: string): boolean {
  return readProperty(node, name) === true;
}

/** The protocol's value is the kind of editing: plain text or rich text. */
function axPropertyEditable(node: AxNode): boolean {
  const value = readProperty(node, "editable");
  return value === true || (typeof value === "string" && value !== "" && value !== "false");
}

function isInteractiveAxRole(role: string): boolean {
  return INTERACTIVE_AX_ROLES.has(role.toLowerCase());
}

function readProperty({ properties }: AxNode, name: string): unknown {
  return properties?.find((property) => property.name === name)?.value?.value;
}

function textValue(value: AxValue | string | undefined): string {
  const text = typeof value === "string" ? value : value?.value;
  return typeof text === "string" ? text.trim() : "";
}
