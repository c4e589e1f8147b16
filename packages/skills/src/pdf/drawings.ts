// Finds the pages on which something is drawn with lines and areas, such as charts and flow charts. It can't be taken out as
// a picture.
import { readDrawn } from "@velmora/documents/pdf/drawn.ts";
import type { TextPiece } from "@velmora/documents/pdf/pieces.ts";
import { OPS, type PDFDocumentProxy, type PDFPageProxy, Util } from "pdfjs-dist/legacy/build/pdf.mjs";

/** In the page's units. Smaller ones are ticks and dots. */
const SMALLEST = { curve: 15, area: 8 };
/** Of curves and slanted lines, or of coloured areas without words, such as the bars of a chart. */
const FEWEST = { curves: 2, areas: 4 };
/** What stands at the same place of more pages belongs to their header. */
const MOST_PAGES = 2;
const PAINTED = [OPS.fill, OPS.eoFill, OPS.fillStroke, OPS.eoFillStroke];
/** A path consists of the kind of each part and its numbers: the start, a line, two kinds of curves, and the way back. */
const PART_LENGTH = [3, 3, 7, 5, 1];

interface Shape {
  kind: "curves" | "areas";
  /** The same for one at the same place. */
  key: string;
}

export async function findDrawings(pdf: PDFDocumentProxy, pages: readonly number[]): Promise<number[]> {
  const shapes = new Map<number, Shape[]>();
  const counts = new Map<string, number>();
  for (const number of pages) {
    const page = await pdf.getPage(number);
    const found = await shapesOf(page, (await readDrawn(page)).pieces);
    page.cleanup();
    shapes.set(number, found);
    for (const key of new Set(found.map((shape) => shape.key))) counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return pages.filter((page) => {
    const own = shapes.get(page)!.filter(({ key }) => counts.get(key)! <= MOST_PAGES);
    return (["curves", "areas"] as const).some(
      (kind) => own.filter((shape) => shape.kind === kind).length >= FEWEST[kind],
    );
  });
}

export async function isBlank(page: PDFPageProxy): Promise<boolean> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const draws = [
    OPS.showText,
    OPS.shadingFill,
    OPS.paintImageXObject,
    OPS.paintImageMaskXObject,
    OPS.paintInlineImageXObject,
  ];
  return !fnArray.some(
    (operation, index) =>
      draws.includes(operation) || (operation === OPS.constructPath && argsArray[index][0] !== OPS.endPath),
  );
}

async function shapesOf(page: PDFPageProxy, pieces: readonly TextPiece[]): Promise<Shape[]> {
  const { fnArray, argsArray } = await page.getOperatorList();
  const [start = 0, , end = 0] = page.view;
  const shapes: Shape[] = [];
  let state = { matrix: [1, 0, 0, 1, 0, 0], color: "" };
  const kept: (typeof state)[] = [];
  for (const [index, operation] of fnArray.entries()) {
    const values = argsArray[index];
    if (operation === OPS.save || operation === OPS.paintFormXObjectBegin) kept.push({ ...state });
    if (operation === OPS.restore || operation === OPS.paintFormXObjectEnd) state = kept.pop() ?? state;
    if (operation === OPS.transform) state.matrix = Util.transform(state.matrix, values);
    if (operation === OPS.paintFormXObjectBegin && values[0]) state.matrix = Util.transform(state.matrix, values[0]);
    if (operation === OPS.setFillRGBColor) state.color = values[0];
    if (operation !== OPS.constructPath || values[0] === OPS.endPath || !values[2]) continue;
    const box = [1 / 0, 1 / 0, -1 / 0, -1 / 0];
    Util.axialAlignedBoundingBox(values[2], state.matrix, box);
    const [left, bottom, right, top] = box as [number, number, number, number];
    const [width, height] = [right - left, top - bottom];
    const isInside = ({ width, transform: [, , , size = 0, x = 0, y = 0] }: TextPiece) =>
      x + width / 2 > left && x + width / 2 < right && y + size / 3 > bottom && y + size / 3 < top;
    const key = box.map(Math.round).join(" ");
    if (hasCurves(values[1][0])) {
      if (Math.max(width, height) > SMALLEST.curve) shapes.push({ kind: "curves", key });
    } else if (
      PAINTED.includes(values[0]) &&
      state.color !== "#ffffff" &&
      Math.min(width, height) > SMALLEST.area &&
      width < (end - start) * 0.8 &&
      !pieces.some(isInside)
    )
      shapes.push({ kind: "areas", key });
  }
  return shapes;
}

function hasCurves(path: Float32Array): boolean {
  let [lastX, lastY] = [0, 0];
  for (let at = 0; at < path.length; ) {
    const kind = path[at]!;
    const next = at + PART_LENGTH[kind]!;
    const [x, y] = [path[next - 2]!, path[next - 1]!];
    if (kind === 2 || kind === 3 || (kind === 1 && Math.abs(x - lastX) > 1 && Math.abs(y - lastY) > 1)) return true;
    if (kind < 2) [lastX, lastY] = [x, y];
    at = next;
  }
  return false;
}
