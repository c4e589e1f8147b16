// Pictures on a slide of a new deck, each above its caption.
import type { Image } from "mdast";
import type PptxGenJS from "pptxgenjs";
import { dataAddress, fitPicture, type Picture, readPicture } from "../shared/pictures.ts";
import type { Box, DeckStyle } from "./style.ts";

const CAPTION_HEIGHT = 0.4;
const GAP = { across: 0.3, down: 0.15 };
/** A picture's own size counts 96 pixels an inch; slides are looked at from afar. */
const LARGEST_PIXEL = 1 / 72;

interface Captioned {
  picture: Picture;
  caption: string;
}

/** They stand in as many rows as make them largest. `file` is the draft that names them. */
export function addPictures(
  slide: PptxGenJS.Slide,
  images: readonly Image[],
  file: string,
  box: Box,
  { colors }: DeckStyle,
): void {
  const pictures = images.map(({ url, alt }): Captioned => ({ picture: readPicture(url, file), caption: alt ?? "" }));
  const grids = pictures.map((_, index) => {
    const down = index + 1;
    const across = Math.ceil(pictures.length / down);
    const cell = { w: (box.w - GAP.across * (across - 1)) / across, h: (box.h - GAP.down * index) / down };
    const sizes = pictures.map((picture) => sizeIn(cell, picture));
    return { across, ...cell, area: sizes.reduce((sum, { width, height }) => sum + width * height, 0) };
  });
  // More rows must be worth it.
  const { across, w, h } = grids.reduce((best, grid) => (grid.area > best.area * 1.1 ? grid : best));
  for (const [index, picture] of pictures.entries()) {
    const row = Math.floor(index / across);
    // The last row may have fewer, which then stand in its middle.
    const free = Math.max(0, (row + 1) * across - pictures.length);
    const x = box.x + ((index % across) + free / 2) * (w + GAP.across);
    addPicture(slide, picture, { x, y: box.y + row * (h + GAP.down), w, h }, colors.muted);
  }
}

function sizeIn({ w, h }: Pick<Box, "w" | "h">, { picture, caption }: Captioned) {
  return fitPicture(picture, { width: w, height: caption ? h - CAPTION_HEIGHT : h }, LARGEST_PIXEL);
}

function addPicture(slide: PptxGenJS.Slide, captioned: Captioned, box: Box, color: string): void {
  const { picture, caption } = captioned;
  const size = sizeIn(box, captioned);
  const height = caption ? box.h - CAPTION_HEIGHT : box.h;
  slide.addImage({
    data: dataAddress(picture),
    x: box.x + (box.w - size.width) / 2,
    y: box.y + (height - size.height) / 2,
    w: size.width,
    h: size.height,
    rotate: picture.turn,
    altText: caption,
  });
  if (!caption) return;
  const bottom = box.y + (height + (picture.turn % 180 ? size.width : size.height)) / 2;
  const place = { x: box.x, y: bottom + 0.05, w: box.w, h: CAPTION_HEIGHT - 0.05 };
  slide.addText(caption, { ...place, valign: "top", margin: 4, fontSize: 12, color, align: "center" });
}
