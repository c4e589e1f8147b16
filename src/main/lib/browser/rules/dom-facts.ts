// What the accessibility tree doesn't say about a page: which texts react to a click, what is cut off, where things
// stand, and the tooltips of icons.

/** The form of the protocol. Texts are positions in `strings`. */
export interface DomSnapshot {
  documents: {
    scrollOffsetX?: number;
    scrollOffsetY?: number;
    nodes: { parentIndex: number[]; backendNodeId: number[]; nodeName: number[]; attributes: number[][] };
    layout: { nodeIndex: number[]; styles: number[][]; bounds: number[][] };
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
  /** From where to where it reaches on the page. Undefined if it isn't drawn. */
  lines(backendNodeId: number): Lines | undefined;
  /** Whether there is a picture, whose content can't be read. */
  hasPicture: boolean;
}

export const SNAPSHOT_REQUEST = { computedStyles: ["cursor", "overflow-x", "position", "transform"] };
export const NO_FACTS: DomFacts = {
  clickTarget: () => undefined,
  isCutOff: () => false,
  tooltip: () => "",
  lines: () => undefined,
  hasPicture: false,
};

const HANDS = ["pointer", "grab", "move"];
const TOOLTIPS = [
  ...["title", "placeholder", "data-title", "data-tooltip", "data-original-title", "data-bs-original-title"],
  "data-tip",
];
const PICTURES = ["CANVAS", "IMG", "SVG", "VIDEO", "EMBED", "OBJECT"];
/** They give their `overflow` to the window, and cut nothing off themselves. */
const PAGE_BOXES = ["HTML", "BODY"];

interface Place {
  id: number;
  parent: Place | null;
  attributes: readonly number[];
  within: Place[];
  hasHand: boolean;
  cutsOff: boolean;
  position: string;
  isTransformed: boolean;
  isScrolled: boolean;
  isBesideWindow: boolean;
  lines?: Lines;
}

export function readDomFacts({ documents, strings }: DomSnapshot): DomFacts {
  const places = new Map<number, Place>();
  let hasPicture = false;
  for (const { nodes, layout, scrollOffsetX = 0, scrollOffsetY = 0 } of documents) {
    const [, , windowWidth = 0, windowHeight = 0] = layout.bounds[0] ?? [];
    const own = nodes.backendNodeId.map((id, index): Place => {
      const attributes = nodes.attributes[index] ?? [];
      const look = { hasHand: false, cutsOff: false, position: "static", isTransformed: false };
      return { id, parent: null, attributes, within: [], ...look, isScrolled: false, isBesideWindow: false };
    });
    for (const [index, place] of own.entries()) {
      place.parent = own[nodes.parentIndex[index] ?? -1] ?? null;
      place.parent?.within.push(place);
      places.set(place.id, place);
    }
    for (const [at, index] of layout.nodeIndex.entries()) {
      const [cursor = "", overflow = "visible", position = "static", transform = "none"] = (
        layout.styles[at] ?? []
      ).map((style) => strings[style]);
      const [left = 0, top = 0, width = 0, height = 0] = layout.bounds[at] ?? [];
      const [x, y] = [left - scrollOffsetX, top - scrollOffsetY];
      const name = strings[nodes.nodeName[index]!]?.toUpperCase() ?? "";
      const isEmpty = width === 0 || height === 0;
      const place = own[index]!;
      place.hasHand = HANDS.includes(cursor);
      place.cutsOff = overflow !== "visible" && isEmpty && !PAGE_BOXES.includes(name);
      place.position = position;
      place.isScrolled = overflow !== "visible";
      place.isBesideWindow = !isEmpty && (x >= windowWidth || y >= windowHeight || x + width <= 0 || y + height <= 0);
      place.isTransformed = transform !== "none";
      place.lines = { top, bottom: top + height };
      hasPicture ||= PICTURES.includes(name) && !isEmpty;
    }
  }

  function findTooltip({ attributes, within }: Place): string {
    for (let at = 0; at < attributes.length; at += 2) {
      const value = TOOLTIPS.includes(strings[attributes[at]!] ?? "") && strings[attributes[at + 1]!]?.trim();
      if (value) return value;
    }
    return within.reduce((found, place) => found || findTooltip(place), "");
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

  return {
    clickTarget(backendNodeId) {
      let target: number | undefined;
      for (let at = places.get(backendNodeId); at?.hasHand; at = at.parent ?? undefined) target = at.id;
      return target;
    },
    isCutOff(backendNodeId) {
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
    },
    tooltip(backendNodeId) {
      const place = places.get(backendNodeId);
      return place ? findTooltip(place) : "";
    },
    lines: (backendNodeId) => places.get(backendNodeId)?.lines,
    hasPicture,
  };
}
