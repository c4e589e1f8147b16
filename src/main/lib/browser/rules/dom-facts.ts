// What the accessibility tree doesn't say about a page: which texts react to a click, what is cut off, and the tooltips
// of icons.

/** The form of the protocol. Texts are positions in `strings`. */
export interface DomSnapshot {
  documents: {
    nodes: { parentIndex: number[]; backendNodeId: number[]; attributes: number[][] };
    layout: { nodeIndex: number[]; styles: number[][]; bounds: number[][] };
  }[];
  strings: string[];
}

export interface DomFacts {
  /** The outermost element that shows a hand above this one. Undefined if it is only there to be read. */
  clickTarget(backendNodeId: number): number | undefined;
  /** Whether it lies in a box without any size, where some pages keep a list for screen readers only. */
  isCutOff(backendNodeId: number): boolean;
  /** Of the element, or of the first within it that has one. */
  tooltip(backendNodeId: number): string;
}

export const SNAPSHOT_REQUEST = { computedStyles: ["cursor", "overflow-x"] };
export const NO_FACTS: DomFacts = { clickTarget: () => undefined, isCutOff: () => false, tooltip: () => "" };

const HANDS = ["pointer", "grab", "move"];
const TOOLTIPS = [
  ...["title", "placeholder", "data-title", "data-tooltip", "data-original-title", "data-bs-original-title"],
  "data-tip",
];

interface Place {
  id: number;
  parent: Place | null;
  attributes: readonly number[];
  within: Place[];
  hasHand: boolean;
  cutsOff: boolean;
}

export function readDomFacts({ documents, strings }: DomSnapshot): DomFacts {
  const places = new Map<number, Place>();
  for (const { nodes, layout } of documents) {
    const own = nodes.backendNodeId.map((id, index): Place => {
      const attributes = nodes.attributes[index] ?? [];
      return { id, parent: null, attributes, within: [], hasHand: false, cutsOff: false };
    });
    for (const [index, place] of own.entries()) {
      place.parent = own[nodes.parentIndex[index] ?? -1] ?? null;
      place.parent?.within.push(place);
      places.set(place.id, place);
    }
    for (const [at, index] of layout.nodeIndex.entries()) {
      const [cursor, overflow] = (layout.styles[at] ?? []).map((style) => strings[style]);
      const [, , width, height] = layout.bounds[at] ?? [];
      const place = own[index]!;
      place.hasHand = HANDS.includes(cursor ?? "");
      place.cutsOff = overflow !== "visible" && overflow !== undefined && (width === 0 || height === 0);
    }
  }

  function findTooltip({ attributes, within }: Place): string {
    for (let at = 0; at < attributes.length; at += 2) {
      const value = TOOLTIPS.includes(strings[attributes[at]!] ?? "") && strings[attributes[at + 1]!]?.trim();
      if (value) return value;
    }
    return within.reduce((found, place) => found || findTooltip(place), "");
  }

  return {
    clickTarget(backendNodeId) {
      let target: number | undefined;
      for (let at = places.get(backendNodeId); at?.hasHand; at = at.parent ?? undefined) target = at.id;
      return target;
    },
    isCutOff(backendNodeId) {
      for (let at = places.get(backendNodeId); at; at = at.parent ?? undefined) if (at.cutsOff) return true;
      return false;
    },
    tooltip(backendNodeId) {
      const place = places.get(backendNodeId);
      return place ? findTooltip(place) : "";
    },
  };
}
