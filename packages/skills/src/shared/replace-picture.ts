// Exchanges a picture in an office file. The new one lies within the old one's frame, in its own proportions.
import type { OfficeFile } from "@velmora/documents/office-file.ts";
import {
  attribute,
  child,
  childElements,
  type Element,
  isElement,
  remove,
  setAttribute,
} from "@velmora/documents/xml.ts";
import { fitPicture, readPicture } from "./pictures.ts";

/** `frames` are the elements that say where the picture lies, each with its size in an "ext" or in itself. */
export function replacePicture(
  file: OfficeFile,
  part: string,
  blip: Element,
  address: string,
  frames: readonly Element[],
): void {
  const picture = readPicture(address);
  const folder = part.slice(0, part.indexOf("/"));
  setAttribute(blip, "r:embed", file.relate(part, "image", file.addPicture(folder, picture)));
  // The old one may have been cropped, or have had a better copy of itself as a drawing.
  for (const node of childElements(blip)) remove(node);
  const crop = child(blip.parentNode, "a:srcRect");
  if (crop) remove(crop);

  for (const frame of frames) {
    const size = child(frame, "a:ext") ?? frame;
    const [width, height] = [Number(attribute(size, "cx")), Number(attribute(size, "cy"))];
    if (!width || !height) continue;
    const fitted = fitPicture(picture, { width, height }, Number.POSITIVE_INFINITY);
    setAttribute(size, "cx", Math.round(fitted.width));
    setAttribute(size, "cy", Math.round(fitted.height));
    if (isElement(frame, "a:xfrm") && picture.turn) setAttribute(frame, "rot", picture.turn * 60_000);
    // On a slide the place counts from the corner; in a line of text it is always 0.
    const place = child(frame, "a:off");
    if (!place || folder === "word") continue;
    setAttribute(place, "x", Math.round(Number(attribute(place, "x")) + (width - fitted.width) / 2));
    setAttribute(place, "y", Math.round(Number(attribute(place, "y")) + (height - fitted.height) / 2));
  }
}
