// Turns the words of a draft into text for slides, and finds the size in which they fit.
import type { List, PhrasingContent, RootContent } from "mdast";
import type PptxGenJS from "pptxgenjs";
import { COLORS, FONTS } from "../shared/design.ts";
import { plainText } from "../shared/draft.ts";
import { textWidth } from "../shared/text-width.ts";

/** In inches. */
export interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

interface Line {
  runs: PptxGenJS.TextProps[];
  level: number;
  mark?: "bullet" | "number";
}

const LINE_HEIGHT = 1.32;
/** Of the size, after each paragraph. */
const GAP = 0.5;
const INDENT = 0.32;

export interface FittedText {
  text: PptxGenJS.TextProps[];
  /** About how high it is. */
  height: number;
  fits: boolean;
}

/** In the largest of the sizes that fits into the box. */
export function fitTexts(nodes: readonly RootContent[], { w, h }: Box, sizes: readonly number[]): FittedText {
  const lines = nodes.flatMap((node) => linesOf(node));
  const size = sizes.find((candidate) => heightOf(lines, w, candidate) <= h) ?? sizes.at(-1)!;
  const height = heightOf(lines, w, size);
  return {
    text: lines.flatMap((line, index) => textOf(line, size, index === lines.length - 1)),
    height,
    fits: height <= h,
  };
}

function heightOf(lines: readonly Line[], width: number, size: number): number {
  return lines.reduce((sum, { runs, level, mark }) => {
    const room = width - 0.2 - INDENT * (level + (mark ? 1 : 0));
    const em = size / 72;
    // Latin letters are a little more than half as wide as high.
    const rows = runs
      .map(({ text = "" }) => text)
      .join("")
      .split("\n")
      .reduce((count, row) => count + Math.max(1, Math.ceil((textWidth(row) * em * 0.52) / room)), 0);
    return sum + em * (rows * LINE_HEIGHT + GAP);
  }, 0);
}

function linesOf(node: RootContent, level = 0): Line[] {
  switch (node.type) {
    case "paragraph":
      return [{ runs: runsOf(node.children), level }];
    case "list":
      return listLines(node, level);
    case "blockquote":
      return node.children
        .flatMap((child) => linesOf(child, level))
        .map((line) => ({ ...line, runs: line.runs.map(quote) }));
    case "code":
      return [{ runs: [{ text: node.value, options: { fontFace: FONTS.code } }], level }];
    default:
      return plainText(node) ? [{ runs: [{ text: plainText(node) }], level }] : [];
  }
}

function listLines(list: List, level: number): Line[] {
  return list.children.flatMap(({ children }) =>
    children.flatMap((child, index): Line[] => {
      if (child.type !== "paragraph") return linesOf(child, level + 1);
      const mark = index > 0 ? undefined : list.ordered ? "number" : "bullet";
      return [{ runs: runsOf(child.children), level, mark }];
    }),
  );
}

function quote({ text, options }: PptxGenJS.TextProps): PptxGenJS.TextProps {
  return { text, options: { ...options, italic: true, color: COLORS.muted } };
}

export function runsOf(
  nodes: readonly PhrasingContent[],
  options: PptxGenJS.TextPropsOptions = {},
): PptxGenJS.TextProps[] {
  return nodes.flatMap((node): PptxGenJS.TextProps[] => {
    switch (node.type) {
      case "strong":
        return runsOf(node.children, { ...options, bold: true, color: COLORS.accent });
      case "emphasis":
        return runsOf(node.children, { ...options, italic: true });
      case "delete":
        return runsOf(node.children, { ...options, strike: "sngStrike" });
      case "link":
        return [{ text: plainText(node), options: { ...options, hyperlink: { url: node.url } } }];
      default:
        return plainText(node) ? [{ text: plainText(node), options }] : [];
    }
  });
}

function textOf({ runs, level, mark }: Line, size: number, isLast: boolean): PptxGenJS.TextProps[] {
  const bullet =
    mark === undefined ? false : mark === "number" ? { type: "number" as const, indent: 20 } : { indent: 16 };
  return runs.map(({ text, options }, index) => ({
    text,
    options: {
      ...options,
      fontSize: size,
      // The first run speaks for its paragraph; a second bullet would begin another one.
      ...(index === 0 && { bullet, indentLevel: level, paraSpaceAfter: isLast ? 0 : size * GAP }),
      breakLine: index === runs.length - 1 && !isLast,
    },
  }));
}
