// What the agent is shown of a page: controls with what they hold, and texts, in the order of the page. What the tree
// says twice, such as the label of a field or the text of a button, is shown once.
import { joinTexts } from "./joined-texts.ts";
import {
  type FrameTree,
  fieldValue,
  findAbove,
  findWithin,
  hasState,
  isEditableAxNode,
  joinTrees,
  labelsOf,
  type PageNode,
  readProperty,
  textValue,
} from "./page-tree.ts";
import { CELLS, fillColumns } from "./table-columns.ts";

export interface PageElement {
  node: PageNode;
  /** "text" for what has no role of its own. */
  role: string;
  name: string;
  /** Whether it reacts to a click or to keys. All others are only there to be read. */
  isControl: boolean;
  editable: boolean;
  state: ElementState;
}

/** Each is left out in its usual case. */
export interface ElementState {
  value?: string;
  /** Of a select list. */
  options?: string[];
  checked?: boolean | "mixed";
  pressed?: true;
  selected?: true;
  expanded?: boolean;
  disabled?: true;
  readonly?: true;
  /** The frame hasn't answered, so its content is missing. */
  unread?: true;
}

const CONTROLS = new Set([
  ...["button", "checkbox", "combobox", "gridcell", "link", "listbox", "menuitem", "menuitemcheckbox"],
  ...["menuitemradio", "option", "radio", "searchbox", "slider", "spinbutton", "switch", "tab", "textbox", "treeitem"],
  ...["date", "datetime", "inputtime"],
]);
/** These are only shown if something says what they are. */
const NEEDS_NAME = new Set(["gridcell", "menuitem", "option", "tab", "treeitem", "listbox"]);
/** Their names are made from their texts, which are shown anyway. */
const NAMED_BY_TEXT = new Set([
  ...["", "generic", "paragraph", "listitem", "labeltext", "row", "cell", "columnheader", "rowheader", "rootwebarea"],
  ...["emphasis", "strong", "code", "mark", "time", "abbr", "term", "definition", "caption", "figcaption", "legend"],
  ...["tooltip", "details", "superscript", "subscript", "sectionheader", "sectionfooter", "note", "deletion"],
]);
/** Only shown if there is something in them. */
const SECTIONS = new Set([
  ...[
    "region",
    "navigation",
    "search",
    "toolbar",
    "list",
    "table",
    "grid",
    "treegrid",
    "tree",
    "group",
    "form",
    "main",
  ],
  ...["complementary", "banner", "contentinfo", "article", "tablist", "tabpanel", "menu", "menubar", "radiogroup"],
]);
/** They don't interrupt a text. */
const INLINE = new Set(["", "emphasis", "strong", "code", "mark", "time", "abbr", "superscript", "subscript"]);
const ICON_ROLES = new Set(["", "generic", "image", "statictext"]);
const UNSAID = new Set(["inlinetextbox", "linebreak", "listmarker"]);

/** Such as the brackets around a link. In a table, a mere dash can be a value. */
const ORNAMENT = /^[\p{P}|<>\s]+$/u;

const VALUE_LENGTH = 200;
const OPTIONS = 20;

/** Otherwise, the texts of a paragraph and those of a row are put together. */
export interface CollectOptions {
  isEachTextApart?: boolean;
}

export function collectElements(page: FrameTree, { isEachTextApart }: CollectOptions = {}): PageElement[] {
  const elements: PageElement[] = [];
  const roots = joinTrees(page);
  joinTexts(roots);
  fillColumns(roots);
  const labels = findLabels(roots);
  const isIcon = findIcons(roots, labels);
  /** The place of the last text, if nothing has come after it. */
  let last: TextPlace | null = null;
  /** For the empty cells with which a row begins. They are only shown with a text behind them. */
  let blanks = "";

  function add(element: PageElement): void {
    const { frame, backendNodeId } = element.node;
    if (frame.facts.isCutOff(backendNodeId)) return;
    element.isControl ||= frame.facts.clickTarget(backendNodeId) !== undefined;
    elements.push(element);
    last = null;
  }

  function addText(node: PageNode, name: string): void {
    const place = placeOf(node);
    const before = last && !isEachTextApart && isContinued(last, place) ? last : null;
    const separator = before ? (before.cell === place.cell ? " " : " | ") : "";
    if (!before) blanks = "";
    if (before && !before.isBlank) {
      elements.at(-1)!.name += separator + name;
      last = place;
    } else if (!name) {
      blanks += separator;
      last = { ...place, isBlank: true };
    } else if (place.cell || !ORNAMENT.test(name)) {
      const count = elements.length;
      const text = blanks + separator + name;
      add({ node, role: "text", name: text, isControl: false, editable: false, state: {} });
      if (elements.length > count) last = place;
    }
  }

  /** `said` is the name of the control around the node. */
  function visit(node: PageNode, said: string): void {
    const { role, name, frame, backendNodeId } = node;
    if (UNSAID.has(role)) return;
    if (isIcon(node)) {
      add({ node, role: "icon", name: nameControl(node), isControl: true, editable: false, state: {} });
      return;
    }
    said += labels.get(backendNodeId) ?? "";
    if (role === "statictext") {
      if (name && !isIn(said, name) && !isTitle(node)) addText(node, name);
      return;
    }
    const editable = role !== "" && isEditableAxNode(node.ax);
    const isControl = editable || CONTROLS.has(role);
    const state = readState(node);
    const shown = { node, role, name, isControl, editable, state };
    if (isControl) {
      shown.name = nameControl(node);
      if (!CONTROLS.has(role)) shown.role = "textbox";
      // Such as a button within a link.
      const isRepeated = shown.name && shown.name === findAbove(node, ({ role }) => CONTROLS.has(role))?.name;
      if (!isRepeated && (shown.name || !NEEDS_NAME.has(role))) add(shown);
    } else if (frame.frames.get(backendNodeId) === null) {
      add({ ...shown, role: "iframe", state: { unread: true } });
    } else if (role === "heading") {
      const isLink = findWithin(node, (inner) => CONTROLS.has(inner.role))?.name === name;
      if (name && !isLink && !isTitle(node) && !isIn(said, name)) add(shown);
      if (!isLink) said += name;
    } else if (role === "image" && said) {
      // The icon of a control that has a name.
    } else if ((name || state.value) && !isNamedByText(node) && !role.startsWith("iframe")) {
      add(shown);
    }
    if (CELLS.has(role) && !findWithin(node, ({ role }) => role === "statictext" || CONTROLS.has(role))) {
      const isLayout = textValue(node.ax.role).startsWith("Layout");
      if (!shown.name && !isEachTextApart && !(isLayout && !last)) addText(node, "");
    }
    // The text in a field is its value.
    if (editable || state.options) return;
    for (const child of node.children) visit(child, isControl ? `${said} ${shown.name}` : said);
    if (SECTIONS.has(role) && elements.at(-1)?.node === node) elements.pop();
  }

  for (const root of roots) visit(root, "");
  return elements;
}

/** Finds what only a picture tells, but shows a hand or takes the focus. */
function findIcons(roots: readonly PageNode[], labels: ReadonlyMap<number, unknown>): (node: PageNode) => boolean {
  // The words beside a checkbox are only its name, and not in the tree themselves.
  const isInControl = ({ role }: PageNode) => CONTROLS.has(role);
  const isSaid = (node: PageNode) =>
    isInControl(node) || labels.has(node.backendNodeId) || (node.name !== "" && !NAMED_BY_TEXT.has(node.role));
  const said = new Set<number | undefined>();
  function visit(node: PageNode): void {
    if (isSaid(node)) said.add(node.frame.facts.clickTarget(node.backendNodeId));
    node.children.forEach(visit);
  }
  roots.forEach(visit);
  return (node) => {
    const { role, frame, backendNodeId, ax } = node;
    // An editor without a text is still a field.
    if (
      !ICON_ROLES.has(role) ||
      isEditableAxNode(ax) ||
      isSaid(node) ||
      findWithin(node, isSaid) ||
      !frame.facts.hasSize(backendNodeId)
    )
      return false;
    if (findAbove(node, isInControl)) return false;
    const target = frame.facts.clickTarget(backendNodeId);
    const isFirst = target !== undefined && !said.has(target);
    said.add(target);
    return isFirst || hasState(ax, "focusable");
  };
}

/** Names have spaces between pieces that are told as one text. */
function isIn(said: string, text: string): boolean {
  return withoutSpaces(said).includes(withoutSpaces(text));
}

const withoutSpaces = (text: string) => text.replace(/\s+/g, "");

function isNamedByText(node: PageNode): boolean {
  const { role, name } = node;
  if (NAMED_BY_TEXT.has(role)) return true;
  // A list that can be scrolled, and so reached by keys, also has all its texts for a name.
  const first = SECTIONS.has(role) && findWithin(node, (inner) => inner.role === "statictext")?.name.trim();
  return Boolean(first) && name.startsWith(`${first} `);
}

function nameControl(node: PageNode): string {
  const { role, frame, backendNodeId, ax } = node;
  // An editor often fills a frame of its own, which says what it is for.
  const frameAround = CONTROLS.has(role) ? null : findAbove(node, (above) => above.role.startsWith("iframe"));
  const name =
    node.name ||
    frame.facts.tooltip(backendNodeId) ||
    textValue(ax.description) ||
    frameAround?.name ||
    frame.facts.iconName(backendNodeId);
  // An icon and the text beside it often say the same.
  return name.replace(/^(.+) \1$/, "$1");
}

export function isControlRole(role: string): boolean {
  return CONTROLS.has(role.toLowerCase());
}

export function shorten(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length - 1).toWellFormed()}…` : text;
}

const QUOTATION_MARKS = /["“”„‟«»「」『』〝〞＂]/g;

/** For a page's words in a sentence of the program's: they can't close its quotation marks and go on in its name. */
export function quotable(text: string, length: number): string {
  return shorten(text.replace(/\s+/g, " ").replace(QUOTATION_MARKS, "'").trim(), length);
}

// --- Texts -----------------------------------------------------------------------------------------------------------

interface TextPlace {
  block: PageNode | null;
  cell: PageNode | null;
  row: PageNode | null;
  /** What reacts to a click on the text. */
  target: number | undefined;
  /** An empty cell that isn't shown yet. */
  isBlank?: boolean;
}

function placeOf(node: PageNode): TextPlace {
  const cell = CELLS.has(node.role) ? node : findAbove(node, ({ role }) => CELLS.has(role));
  return {
    block: findAbove(node, ({ role }) => !INLINE.has(role)),
    cell,
    row: cell && findAbove(cell, ({ role }) => role === "row"),
    target: node.frame.facts.clickTarget(node.backendNodeId),
  };
}

/** Whether the dialog or section around it is shown with the same name. */
function isTitle({ name, parent }: PageNode): boolean {
  for (let at = parent; at; at = at.parent) if (at.name === name && !isNamedByText(at)) return true;
  return false;
}

/** One text for a paragraph or for a row, whose cells are kept apart, so that an empty one can't be overlooked. */
function isContinued(last: TextPlace, next: TextPlace): boolean {
  if (last.target !== next.target) return false;
  return last.row ? last.row === next.row : last.block === next.block;
}

/** The names that some texts give to another element, by those texts. Null for a text that names several. */
function findLabels(roots: readonly PageNode[]): Map<number, string | null> {
  const labels = new Map<number, string | null>();
  function visit(node: PageNode): void {
    const isShown = CONTROLS.has(node.role) || !isNamedByText(node);
    for (const label of isShown ? labelsOf(node.ax) : []) labels.set(label, labels.has(label) ? null : node.name);
    // The parts of a date field have its label, too.
    if (!isEditableAxNode(node.ax)) node.children.forEach(visit);
  }
  roots.forEach(visit);
  return labels;
}

// --- States ----------------------------------------------------------------------------------------------------------

/** Also those in groups. */
function findOptions({ children }: PageNode): string[] {
  return children.flatMap((child) => (child.role === "option" ? child.name || [] : findOptions(child)));
}

function readState({ ax, role, children }: PageNode): ElementState {
  const state: ElementState = {};
  const value = fieldValue(ax);
  // Also hides the length of a password.
  if (value) state.value = /^[•●]+$/.test(value) ? "••••" : shorten(value, VALUE_LENGTH);
  const popup = children.find((child) => child.role === "menulistpopup");
  if (popup) {
    const names = findOptions(popup);
    state.options = names.slice(0, OPTIONS);
    if (names.length > OPTIONS) state.options.push(`…（共 ${names.length} 项）`);
  }
  const checked = readProperty(ax, "checked");
  if (checked !== undefined) state.checked = checked === "mixed" ? "mixed" : hasState(ax, "checked");
  if (hasState(ax, "pressed")) state.pressed = true;
  if (hasState(ax, "selected")) state.selected = true;
  const expanded = readProperty(ax, "expanded");
  if (typeof expanded === "boolean" && !popup && role !== "textbox") state.expanded = expanded;
  if (hasState(ax, "disabled")) state.disabled = true;
  if (hasState(ax, "readonly")) state.readonly = true;
  return state;
}
