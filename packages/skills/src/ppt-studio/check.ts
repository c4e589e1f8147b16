// Finds text that doesn't fit and shapes that lie on one another, by measuring the drawn slides in the browser.
import type { OpenPage, Size } from "../shared/browser.ts";

/** What `drawDeck` calls the shapes that a slide doesn't hold itself. */
const LAYOUT_NAME = "版式";
/** Smaller differences, in pixels, come from rounding or from the empty space around letters. */
const TOLERANCE = 5;

const MEASURE = `[...document.querySelectorAll("section")].map((slide) => {
  const origin = slide.getBoundingClientRect();
  const edges = ({ left, top, right, bottom }) => ({ left, right, top: top - origin.top, bottom: bottom - origin.top });
  return [...slide.querySelectorAll("[data-name]")].map((shape) => {
    const content = shape.firstElementChild;
    const isText = content.tagName === "DIV";
    const lines = [...content.querySelectorAll("span")].flatMap((run) => [...run.getClientRects()]);
    return {
      name: shape.dataset.name,
      kind: isText ? "text" : content.tagName === "IMG" ? "picture" : "figure",
      words: isText ? content.textContent.replaceAll("•", "").trim().slice(0, 12) : "",
      excess: isText ? content.offsetHeight - shape.offsetHeight : 0,
      ink: (isText ? lines : [content.getBoundingClientRect()]).map(edges),
    };
  });
})`;

type Edges = Record<"left" | "top" | "right" | "bottom", number>;

interface Measured {
  name: string;
  kind: "text" | "picture" | "figure";
  /** How its text begins. */
  words: string;
  /** By how much its text is higher than its box. */
  excess: number;
  /** Where there is something to see: each line of a text, or the whole of a figure. */
  ink: Edges[];
}

/** A sentence for each fault. What lies wrong in the layout itself is none of the slide. */
export async function findFaults(page: OpenPage, size: Size): Promise<string[]> {
  const slides = await page.evaluate<Measured[][]>(MEASURE);
  const whole = { left: 0, top: 0, right: size.width, bottom: size.height };
  return slides.flatMap((shapes, slide) =>
    shapes
      .flatMap((shape, index) => [
        !isLayout(shape) &&
          shape.excess > TOLERANCE &&
          `${label(shape)}的文字放不下，高出约 ${(shape.excess / 37.8).toFixed(1)} 厘米`,
        !isLayout(shape) &&
          shape.kind !== "picture" &&
          !shape.ink.every((part) => lies(part, whole)) &&
          `${label(shape)}超出了页面`,
        ...shapes.slice(index + 1).map((other) => overlap(shape, other) && `${label(shape)}与${label(other)}重叠`),
      ])
      .filter(Boolean)
      .map((fault) => `第 ${slide + 1} 页：${fault}`),
  );
}

const isLayout = ({ name }: Measured) => name === LAYOUT_NAME;

function label({ name, words }: Measured): string {
  return words ? `${name}（${words}）` : `${name} `;
}

/** `upper` is drawn later. What lies wholly on a picture has it as its ground. */
function overlap(lower: Measured, upper: Measured): boolean {
  if (lower.name === upper.name) return false;
  if (lower.kind === "picture" && upper.ink.every((part) => lies(part, lower.ink[0]!))) return false;
  return lower.ink.some((one) =>
    upper.ink.some(
      (other) =>
        Math.min(one.right, other.right) - Math.max(one.left, other.left) > TOLERANCE &&
        Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > TOLERANCE,
    ),
  );
}

function lies(part: Edges, around: Edges): boolean {
  const beyond = [
    around.left - part.left,
    around.top - part.top,
    part.right - around.right,
    part.bottom - around.bottom,
  ];
  return Math.max(...beyond) <= TOLERANCE;
}
