// The ways in which two to four parts, each under its own heading, share a slide.
import type { RootContent } from "mdast";
import type { SlideDraft } from "./slides.ts";
import type { Box, DeckStyle, Ornament, TextPlace } from "./style.ts";

const GAP = 0.3;

/** Draws on one slide. */
export interface Pen {
  colors: DeckStyle["colors"];
  shape(ornament: Ornament): void;
  /** Draws the heading of a card in bold. If one of them doesn't fit, all get a smaller size. */
  heading(text: string, place: TextPlace): void;
  /** The height of a second line, if a heading needs one in spite of the smaller size; else 0. */
  secondLine(w: number, fontSize: number, smaller: number): number;
  /** Draws the number of a card in bold. */
  number(text: string, place: TextPlace): void;
  /** Draws texts. If they are `alone` in a large box, they are also larger. */
  texts(nodes: RootContent[], box: Box, alone?: boolean): void;
  /** Returns the height that the texts need in the box. */
  measure(nodes: RootContent[], box: Box, alone?: boolean): number;
}

type Cards = SlideDraft["cards"];

export const CARD_LAYOUTS: Record<DeckStyle["cards"], (pen: Pen, cards: Cards, box: Box) => void> = {
  /** Side by side, each on a panel with a bar. Panels fill the slide, and short words stand in their middle. */
  panels(pen, cards, box) {
    const { accent, soft } = pen.colors;
    const places = columns(pen, cards, box, 0.85);
    const isRoomy = places[0]!.h < box.h * 0.6;
    const [fontSize, smaller] = isRoomy ? [28, 22] : [20, 18];
    const w = columnWidth(cards, box) - 0.4;
    const more = pen.secondLine(w, fontSize, smaller);
    const head = (isRoomy ? 1.1 : 0.85) + more;
    const room = { x: 0, y: 0, w, h: box.h - head - 0.3 };
    const height = Math.max(...places.map(({ texts }) => pen.measure(texts, room, isRoomy)));
    const above = isRoomy ? (box.h - head - height) / 2 - 0.2 : 0;
    // Right above their words, if some have two lines.
    const valign = isRoomy && more > 0 ? "bottom" : "top";
    for (const { title, texts, x, y } of places) {
      pen.shape({ x, y, w: w + 0.4, h: box.h, color: soft });
      pen.shape({ x, y, w: w + 0.4, h: 0.06, color: accent });
      pen.heading(title, { x: x + 0.2, y: y + above + 0.22, w, h: head - 0.3, fontSize, color: accent, valign });
      pen.texts(texts, { ...room, x: x + 0.2, y: y + above + head, h: room.h - above }, isRoomy);
    }
  },

  /** Below one another between thin lines, the heading beside its words. */
  rows(pen, cards, { x, y: top, w, h: height }) {
    const h = height / cards.length;
    for (const [index, { title, texts }] of cards.entries()) {
      const y = top + index * h;
      if (index > 0) pen.shape({ x, y, w, h: 0.015, color: pen.colors.line });
      pen.heading(title, { x, y: y + 0.15, w: w * 0.3, h: h - 0.25, fontSize: 22, color: pen.colors.accent });
      pen.texts(texts, { x: x + w * 0.32, y: y + 0.17, w: w * 0.68, h: h - 0.25 });
    }
  },

  /** Side by side on panels, each under a large number. */
  numbers(pen, cards, box) {
    const { accent, ink, soft } = pen.colors;
    const more = pen.secondLine(columnWidth(cards, box) - 0.4, 22, 18);
    for (const [index, { title, texts, x, y, w, h }] of columns(pen, cards, box, 1.85 + more).entries()) {
      const inner = { x: x + 0.2, w: w - 0.4 };
      pen.shape({ x, y, w, h, color: soft });
      pen.number(`0${index + 1}`, { ...inner, y: y + 0.2, h: 0.95, fontSize: 44, color: accent });
      pen.heading(title, { ...inner, y: y + 1.2, h: 0.55 + more, fontSize: 22, color: ink });
      pen.texts(texts, { ...inner, y: y + 1.85 + more, h: h - 2.05 - more });
    }
  },

  /** Wide tiles whose heading stands on a block of colour; four of them make two rows. */
  tiles(pen, cards, box) {
    const { accent, onAccent, soft } = pen.colors;
    const across = cards.length === 4 ? 2 : 1;
    const down = cards.length / across;
    const w = (box.w - GAP * (across - 1)) / across;
    const h = (box.h - GAP * (down - 1)) / down;
    const block = Math.min(2.8, w * 0.36);
    for (const [index, { title, texts }] of cards.entries()) {
      const x = box.x + (index % across) * (w + GAP);
      const y = box.y + Math.floor(index / across) * (h + GAP);
      pen.shape({ x, y, w, h, color: soft });
      pen.shape({ x, y, w: block, h, color: accent });
      pen.heading(title, { x, y, w: block, h, fontSize: 24, color: onAccent, align: "center", valign: "middle" });
      const words = { x: x + block + 0.25, y, w: w - block - 0.45, h: h - 0.1 };
      const above = Math.max(0.05, (h - pen.measure(texts, words)) / 2);
      pen.texts(texts, { ...words, y: y + above, h: h - above });
    }
  },

  /** Side by side under numbered dots on a line. */
  steps(pen, cards, box) {
    const { accent, line, onAccent } = pen.colors;
    pen.shape({ x: box.x + 0.3, y: box.y + 0.63, w: box.w - 0.3, h: 0.04, color: line });
    const more = pen.secondLine(columnWidth(cards, box), 24, 20);
    for (const [index, { title, texts, x, y, w }] of columns(pen, cards, box, 1.9 + more).entries()) {
      const dot = { x: x + 0.05, y: y + 0.3, w: 0.7, h: 0.7 };
      pen.shape({ ...dot, color: accent, shape: "ellipse" });
      pen.number(String(index + 1), { ...dot, fontSize: 22, color: onAccent, align: "center", valign: "middle" });
      pen.heading(title, { x, y: y + 1.25, w, h: 0.6 + more, fontSize: 24, color: accent });
      pen.texts(texts, { x, y: y + 1.9 + more, w, h: box.h - 1.9 - more });
    }
  },
};

const columnWidth = (cards: Cards, box: Box) => (box.w - GAP * (cards.length - 1)) / cards.length;

/** `head` is the room above a card's words. Short texts don't float in high cards. */
function columns(pen: Pen, cards: Cards, box: Box, head: number): (Cards[number] & Box)[] {
  const w = columnWidth(cards, box);
  const words = { ...box, w: w - 0.4, h: box.h - head - 0.2 };
  const needed = Math.max(1.1, ...cards.map(({ texts }) => pen.measure(texts, words)));
  const h = Math.min(box.h, head + needed + 0.45);
  return cards.map((card, index) => ({ ...card, x: box.x + index * (w + GAP), y: box.y, w, h }));
}
