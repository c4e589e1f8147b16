// Lets the words of SmartArt fit its shapes: until somebody edits it in PowerPoint, it looks as it was drawn last.
import { attribute, child, childElements, type Element } from "@velmora/documents/xml.ts";
import { EMU_PER_POINT, measureText, SCALES, SPARE_WIDTH, scaleLetters } from "./fit-text.ts";

/** Changes a paragraph of a drawing. If its shape is too small then, all letters of the drawing get smaller together. */
export function changeDrawn(paragraph: Element, change: () => void): void {
  const body = paragraph.parentNode as Element;
  const place = childElements(body.parentNode).find(({ localName }) => localName === "txXfrm");
  const look = child(body, "a:bodyPr");
  const [width, height] = (["cx", "cy"] as const).map((side) => {
    const insets = side === "cx" ? ["lIns", "rIns"] : ["tIns", "bIns"];
    const taken = insets.reduce((sum, inset) => sum + Number(attribute(look, inset) ?? 0), 0);
    return (Number(attribute(child(place, "a:ext"), side) ?? 0) - taken) / EMU_PER_POINT;
  }) as [number, number];
  const excess = (scale: number) => {
    const text = measureText(body, [], scale, width);
    return Math.max((text.width * SPARE_WIDTH) / width, text.height / height);
  };
  const old = excess(1);
  change();
  if (!(width > 0 && height > 0)) return;
  const most = Math.max(1, old * 1.05);
  const scale = [1, ...SCALES].find((one) => excess(one) <= most) ?? SCALES.at(-1)!;
  if (scale < 1) scaleLetters(body.ownerDocument!.documentElement!, scale);
}
