// The layouts that all slides of a new deck are made from.
import type PptxGenJS from "pptxgenjs";
import { COLORS } from "../shared/design.ts";
import type { Box } from "./text.ts";

const LEFT = 0.7;
const WIDTH = 13.33 - 2 * LEFT;

/** In inches. */
export const PAGE: { title: Box; body: Box } = {
  title: { x: LEFT, y: 0.5, w: WIDTH, h: 0.8 },
  body: { x: LEFT, y: 1.55, w: WIDTH, h: 5.1 },
};

export function defineMasters(deck: PptxGenJS, title: string): void {
  const placeholder = (
    name: string,
    type: "title" | "body",
    box: Box,
    look: Partial<PptxGenJS.PlaceholderProps>,
  ): { placeholder: { options: PptxGenJS.PlaceholderProps; text: string } } => ({
    placeholder: { options: { name, type, ...box, align: "left", margin: 4, ...look }, text: "" },
  });
  const bar = (box: Box, color: string) => ({ rect: { ...box, fill: { color } } });

  deck.defineSlideMaster({
    title: "封面",
    background: { color: COLORS.accent },
    objects: [
      bar({ x: LEFT, y: 2.35, w: 0.9, h: 0.07 }, COLORS.highlight),
      placeholder(
        "title",
        "title",
        { x: LEFT, y: 2.6, w: WIDTH, h: 1.4 },
        { fontSize: 44, bold: true, color: "FFFFFF", valign: "top" },
      ),
      placeholder(
        "subtitle",
        "body",
        { x: LEFT, y: 4.05, w: WIDTH, h: 0.9 },
        { fontSize: 22, color: "D6E2EE", valign: "top" },
      ),
      placeholder(
        "details",
        "body",
        { x: LEFT, y: 6.4, w: WIDTH, h: 0.5 },
        { fontSize: 14, color: "D6E2EE", valign: "middle" },
      ),
    ],
  });
  deck.defineSlideMaster({
    title: "章节",
    background: { color: COLORS.soft },
    objects: [
      bar({ x: 0, y: 0, w: 0.3, h: 7.5 }, COLORS.accent),
      placeholder(
        "title",
        "title",
        { x: LEFT + 0.3, y: 2.7, w: WIDTH - 0.3, h: 1.1 },
        { fontSize: 38, bold: true, color: COLORS.accent, valign: "bottom" },
      ),
      placeholder(
        "subtitle",
        "body",
        { x: LEFT + 0.3, y: 3.95, w: WIDTH - 0.3, h: 1 },
        { fontSize: 20, color: COLORS.muted, valign: "top" },
      ),
    ],
  });

  const titleLook = { fontSize: 28, bold: true, color: COLORS.accent, valign: "middle" } as const;
  const footer = {
    x: LEFT,
    y: 6.95,
    w: 9,
    h: 0.3,
    fontSize: 10,
    color: COLORS.muted,
    margin: 4,
  };
  const frame = [
    bar({ x: 0, y: 0.62, w: 0.14, h: 0.56 }, COLORS.accent),
    { text: { text: title, options: footer } },
    placeholder("title", "title", PAGE.title, titleLook),
  ];
  const slideNumber = { x: 11.9, y: 6.95, w: 0.75, h: 0.3, fontSize: 10, color: COLORS.muted, align: "right" } as const;
  const body = placeholder("body", "body", PAGE.body, { fontSize: 20, color: COLORS.ink, valign: "top" });
  deck.defineSlideMaster({ title: "正文", background: { color: "FFFFFF" }, slideNumber, objects: [...frame, body] });
  deck.defineSlideMaster({ title: "图表", background: { color: "FFFFFF" }, slideNumber, objects: frame });
}
