// What the accessibility tree doesn't say about a page: which texts react to a click, what is cut off, where things
// stand, which texts touch each other, and the tooltips of icons.

/** The form of the protocol. Texts are positions in `strings`. */
export interface DomSnapshot {
  documents: {
    scrollOffsetX?: number;
    scrollOffsetY?: number;
    nodes: { parentIndex: number[]; backendNodeId: number[]; nodeName: number[]; attributes: number[][] };
    layout: { nodeIndex: number[]; styles: number[][]; bounds: number[][] };
    /** The lines of each text. */
    textBoxes?: { layoutIndex: number[]; bounds: number[][] };
  }[];
  strings: string[];
}

export interface Lines {
  top: number;
  bottom: number;
}

export interface DomFacts {
  /** The outermost element that shows a hand above this one. Undefined if it is only there to be read. */
  clickTarget(backendNodeId: number): number | undefined;
  /**
   * Whether it lies in a box without any size, where some pages keep a list for screen readers only, or beside the
   * window, where a closed panel waits and no scrolling leads.
   */
  isCutOff(backendNodeId: number): boolean;
  /** Of the element, or of the first within it that has one. */
  tooltip(backendNodeId: number): string;
  /** What the page itself calls the icon in it, such as "icon-delete". */
  iconName(backendNodeId: number): string;
  /** Whether it is large enough to be seen and hit. */
  hasSize(backendNodeId: number): boolean;
  /** From where to where it reaches on the page. Undefined if it isn't drawn. */
  lines(backendNodeId: number): Lines | undefined;
  /** Whether a text goes on in the next one, as a number does that is emphasised in part. */
  isContinued(backendNodeId: number, next: number): boolean;
  /** The element that a text stands in as a paragraph of its own. */
  blockOf(backendNodeId: number): number | undefined;
  /** The outermost element around it that holds code. */
  codeOf(backendNodeId: number): number | undefined;
  attribute(backendNodeId: number, name: string): string | undefined;
  /** The kind of element that a text stands in, as style sheets know it. */
  lookAround(text: number): string;
  /** Whether it can be seen, if only behind a dialog. */
  isThere(backendNodeId: number): boolean;
  /** Whether there is a picture, whose content can't be read. */
  hasPicture: boolean;
}

export const SNAPSHOT_REQUEST = {
  computedStyles: ["cursor", "overflow-x", "position", "transform", "display", "visibility"],
};
export const NO_FACTS: DomFacts = {
  clickTarget: () => undefined,
  isCutOff: () => false,
  tooltip: () => "",
  iconName: () => "",
  hasSize: () => false,
  lines: () => undefined,
  isContinued: () => false,
  blockOf: () => undefined,
  codeOf: () => undefined,
  attribute: () => undefined,
  lookAround: () => "",
  isThere: () => true,
  hasPicture: false,
};

const HANDS = ["pointer", "grab", "move"];
const TOOLTIPS = [
  ...["title", "placeholder", "data-title", "data-tooltip", "data-original-title", "data-bs-original-title"],
  "data-tip",
];
const ICON_NAME = /(?<![\w-])(?:(?:el-)?icon|anticon|lucide|glyphicon|fa|bi|ri|ti|mdi)-[a-z]{2}[\w-]+/gi;
const MIN_SIZE = 6;
const PICTURES = ["CANVAS", "IMG", "SVG", "VIDEO", "EMBED", "OBJECT"];
/** They give their `overflow` to the window, and cut nothing off themselves. */
const PAGE_BOXES = ["HTML", "BODY"];
const CODE = ["PRE", "CODE"];
/** They don't begin a new line. */
const WITHIN_LINE = ["inline", "contents"];
/** How far apart two texts can be that touch each other, as a share of their height. */
const TOUCH = 1 / 8;

interface Place {
  id: number;
  name: string;
  parent: Place | null;
  attributes: readonly number[];
  within: Place[];
  hasHand: boolean;
  cutsOff: boolean;
  position: string;
  isTransformed: boolean;
  isScrolled: boolean;
  isBesideWindow: boolean;
  isInline: boolean;
  isVisible: boolean;
  hasSize: boolean;
  lines?: Lines;
  /** Of a text. */
  firstLine?: readonly number[];
  lastLine?: readonly number[];
}

export function readDomFacts({ documents, strings }: DomSnapshot): DomFacts {
  const places = new Map<number, Place>();
  let hasPicture = false;
  for (const { nodes, layout, textBoxes, scrollOffsetX = 0, scrollOffsetY = 0 } of documents) {
    const [, , windowWidth = 0, windowHeight = 0] = layout.bounds[0] ?? [];
    const own = nodes.backendNodeId.map((id, index): Place => {
      const attributes = nodes.attributes[index] ?? [];
      const name = strings[nodes.nodeName[index]!]?.toUpperCase() ?? "";
      const look = { hasHand: false, cutsOff: false, position: "static", isTransformed: false };
      const flags = { isInline: true, isVisible: false, hasSize: false, isScrolled: false, isBesideWindow: false };
      return { id, name, parent: null, attributes, within: [], ...look, ...flags };
    });
    for (const [index, place] of own.entries()) {
      place.parent = own[nodes.parentIndex[index] ?? -1] ?? null;
      place.parent?.within.push(place);
      places.set(place.id, place);
    }
    for (const [at, index] of layout.nodeIndex.entries()) {
      const [cursor = "", overflow = "visible", position = "static", transform = "none", display, visibility] = (
        layout.styles[at] ?? []
      ).map((style) => strings[style]);
      const [left = 0, top = 0, width = 0, height = 0] = layout.bounds[at] ?? [];
      const [x, y] = [left - scrollOffsetX, top - scrollOffsetY];
      const isEmpty = width === 0 || height === 0;
      const place = own[index]!;
      const { name } = place;
      place.hasHand = HANDS.includes(cursor);
      place.cutsOff = overflow !== "visible" && isEmpty && !PAGE_BOXES.includes(name);
      place.position = position;
      place.isScrolled = overflow !== "visible";
      place.isBesideWindow = !isEmpty && (x >= windowWidth || y >= windowHeight || x + width <= 0 || y + height <= 0);
      place.isTransformed = transform !== "none";
      place.isInline = WITHIN_LINE.includes(display ?? "inline");
      place.isVisible = visibility !== "hidden";
      place.hasSize = Math.min(width, height) >= MIN_SIZE;
      place.lines = { top, bottom: top + height };
      hasPicture ||= PICTURES.includes(name) && !isEmpty;
    }
    for (const [at, index] of textBoxes?.layoutIndex.entries() ?? []) {
      const place = own[layout.nodeIndex[index]!]!;
      place.lastLine = textBoxes!.bounds[at];
      place.firstLine ??= place.lastLine;
    }
  }

  function readAttribute(place: Place | null | undefined, name: string): string | undefined {
    const { attributes = [] } = place ?? {};
    for (let at = 0; at < attributes.length; at += 2) {
      if (strings[attributes[at]!] === name) return strings[attributes[at + 1]!];
    }
    return undefined;
  }

  function findTooltip({ attributes, within }: Place): string {
    for (let at = 0; at < attributes.length; at += 2) {
      const value = TOOLTIPS.includes(strings[attributes[at]!] ?? "") && strings[attributes[at + 1]!]?.trim();
      if (value) return value;
    }
    return within.reduce((found, place) => found || findTooltip(place), "");
  }

  /** The last one is the most exact. Other attributes than the class can name icons that it has at other times. */
  function findIconName(place: Place): string {
    const values = place.attributes.filter((_, at) => at % 2 > 0).map((text) => strings[text]);
    const texts = [readAttribute(place, "class"), ...values];
    const names = texts.flatMap((text) => text?.match(ICON_NAME)?.at(-1) ?? []);
    return names[0] ?? place.within.reduce((found, inner) => found || findIconName(inner), "");
  }

  /** A text has the style of the element around it. */
  function blockOf(text: Place | undefined): Place | undefined {
    let at = text?.parent;
    while (at?.isInline) at = at.parent;
    return at ?? undefined;
  }

  /** What doesn't move with the page can't be brought into the window. */
  function isOutOfReach(place: Place | undefined): boolean {
    let box = place;
    for (let at = place; at; at = at.parent ?? undefined) {
      if (at.isScrolled) box = at;
      if (at.position === "fixed") return box!.isBesideWindow;
    }
    return false;
  }

  function isCutOff(backendNodeId: number): boolean {
    if (isOutOfReach(places.get(backendNodeId))) return true;
    let position = "static";
    for (let at = places.get(backendNodeId); at; at = at.parent ?? undefined) {
      // What is placed by a box further out isn't cut off by those in between.
      const isPassed =
        (position === "absolute" && at.position === "static" && !at.isTransformed) ||
        (position === "fixed" && !at.isTransformed);
      if (isPassed) continue;
      if (at.cutsOff) return true;
      position = at.position;
    }
    return false;
  }

  return {
    clickTarget(backendNodeId) {
      let target: number | undefined;
      for (let at = places.get(backendNodeId); at?.hasHand; at = at.parent ?? undefined) target = at.id;
      return target;
    },
    isCutOff,
    tooltip(backendNodeId) {
      const place = places.get(backendNodeId);
      return place ? findTooltip(place) : "";
    },
    iconName(backendNodeId) {
      const place = places.get(backendNodeId);
      return place ? findIconName(place) : "";
    },
    hasSize: (backendNodeId) => places.get(backendNodeId)?.hasSize ?? false,
    lines: (backendNodeId) => places.get(backendNodeId)?.lines,
    isContinued(backendNodeId, next) {
      const [text, nextText] = [places.get(backendNodeId), places.get(next)];
      if (!text?.lastLine || !nextText?.firstLine) return false;
      const [left = 0, top = 0, width = 0, height = 0] = text.lastLine;
      const [nextLeft = 0, nextTop = 0, , nextHeight = 0] = nextText.firstLine;
      const low = Math.min(height, nextHeight);
      const isOnLine = Math.min(top + height, nextTop + nextHeight) - Math.max(top, nextTop) > low / 2;
      // On the next line, it is the same paragraph that goes on.
      return isOnLine
        ? Math.abs(nextLeft - left - width) <= low * TOUCH
        : blockOf(text) !== undefined && blockOf(text) === blockOf(nextText);
    },
    blockOf: (backendNodeId) => blockOf(places.get(backendNodeId))?.id,
    codeOf(backendNodeId) {
      let code: number | undefined;
      for (let at = places.get(backendNodeId); at; at = at.parent ?? undefined)
        if (CODE.includes(at.name)) code = at.id;
      return code;
    },
    attribute: (backendNodeId, name) => readAttribute(places.get(backendNodeId), name),
    lookAround(text) {
      const around = places.get(text)?.parent;
      return `${around?.name} ${readAttribute(around, "class")}`;
    },
    isThere: (backendNodeId) => Boolean(places.get(backendNodeId)?.isVisible) && !isCutOff(backendNodeId),
    hasPicture,
  };
}
