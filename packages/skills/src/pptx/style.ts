// What a deck's look consists of, and the look that a deck has when nobody chooses one.
import { inColor, OWN_SCHEME } from "../shared/company-color.ts";
import { CHART_COLORS, COLORS, FONTS } from "../shared/design.ts";

/** In inches, on a slide of 13.33 by 7.5. */
export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A place for words that a layout keeps free. */
export interface TextPlace extends Box {
  fontSize: number;
  color: string;
  bold?: boolean;
  align?: "left" | "center" | "right";
  valign?: "top" | "middle" | "bottom";
}

export interface Ornament extends Box {
  color: string;
  shape?: "rect" | "roundRect" | "ellipse";
}

export interface Layout {
  background: string;
  ornaments: Ornament[];
  title: TextPlace;
}

export interface Typeface {
  latin: string;
  chinese: string;
}

export interface DeckStyle {
  fonts: { heading: Typeface; text: Typeface };
  /** Without "#". `paper` lies under the content, `onAccent` is for words on the accent. */
  colors: Record<"paper" | "ink" | "muted" | "accent" | "onAccent" | "soft" | "line", string>;
  /** Lighter shades of the accent, by how much white is in them. */
  tints?: Record<string, number>;
  /** The colours of the first six series. */
  chartColors: string[];
  cover: Layout & { subtitle: TextPlace; details: TextPlace };
  section: Layout & { subtitle: TextPlace };
  page: Layout & { body: Box; footer: TextPlace; number: TextPlace };
  /** How parts with their own headings stand: see `cards.ts`. */
  cards: "panels" | "rows" | "numbers" | "tiles" | "steps";
  /** Whether a table's first row is filled with the accent or only ruled off. */
  tableHead: "filled" | "ruled";
  /** Where a chart or a picture stands when there are words too. */
  figure: "right" | "left" | "below";
  /** Whether the content lies on a picture. Then, panels and tables let it through. */
  isOnPicture?: boolean;
}

export const SANS: Typeface = { latin: FONTS.latin, chinese: FONTS.chinese };

const LEFT = 0.7;
const WIDTH = 13.33 - 2 * LEFT;

export const PLAIN_STYLE: DeckStyle = {
  fonts: { heading: SANS, text: SANS },
  colors: { ...COLORS, paper: "FFFFFF", onAccent: "FFFFFF" },
  tints: { ...OWN_SCHEME.tints, D6E2EE: 0.85 },
  chartColors: CHART_COLORS,
  cover: {
    background: COLORS.accent,
    ornaments: [{ x: LEFT, y: 2.35, w: 0.9, h: 0.07, color: COLORS.highlight }],
    title: { x: LEFT, y: 2.6, w: WIDTH, h: 1.4, fontSize: 44, bold: true, color: "FFFFFF" },
    subtitle: { x: LEFT, y: 4.05, w: WIDTH, h: 0.9, fontSize: 22, color: "D6E2EE" },
    details: { x: LEFT, y: 6.4, w: WIDTH, h: 0.5, fontSize: 14, color: "D6E2EE", valign: "middle" },
  },
  section: {
    background: COLORS.soft,
    ornaments: [{ x: 0, y: 0, w: 0.3, h: 7.5, color: COLORS.accent }],
    title: { x: 1, y: 2.7, w: WIDTH - 0.3, h: 1.1, fontSize: 38, bold: true, color: COLORS.accent, valign: "bottom" },
    subtitle: { x: 1, y: 3.95, w: WIDTH - 0.3, h: 1, fontSize: 20, color: COLORS.muted },
  },
  page: {
    background: "FFFFFF",
    ornaments: [{ x: 0, y: 0.62, w: 0.14, h: 0.56, color: COLORS.accent }],
    title: { x: LEFT, y: 0.5, w: WIDTH, h: 0.8, fontSize: 28, bold: true, color: COLORS.accent, valign: "middle" },
    body: { x: LEFT, y: 1.55, w: WIDTH, h: 5.1 },
    footer: { x: LEFT, y: 6.95, w: 9, h: 0.3, fontSize: 10, color: COLORS.muted },
    number: { x: 11.9, y: 6.95, w: 0.75, h: 0.3, fontSize: 10, color: COLORS.muted, align: "right" },
  },
  cards: "panels",
  tableHead: "filled",
  figure: "right",
};

/** The same look in a company's colour. On dark slides it must shine more. */
export function colorDeck(style: DeckStyle, color: string | undefined): DeckStyle {
  const { colors, tints = {} } = style;
  return inColor(style, color, {
    accent: colors.accent,
    tints,
    paper: colors.paper,
    contrast: colors.onAccent === "FFFFFF" ? 3 : 4.5,
  });
}
