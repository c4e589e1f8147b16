// What a page of somebody's deck looks like without its content, and where it has room for another one.
import type { OfficeFile } from "@velmora/documents/office-file.ts";
import type { Deck, Slide } from "@velmora/documents/slides/deck.ts";
import {
  attribute,
  child,
  childElements,
  closest,
  descendants,
  type Element,
  isElement,
} from "@velmora/documents/xml.ts";
import { colorOf, groundOf, layersOf, textLooks } from "../ppt-studio/draw-deck.ts";
import { inherited } from "../ppt-studio/draw-text.ts";
import { readTheme } from "../ppt-studio/theme.ts";
import { lookOf } from "./fit-text.ts";
import { inkOf, pageColors } from "./page-colors.ts";
import { aroundAll, freePart, isSamePlace, placeOf, shareOf } from "./places.ts";
import { type Box, type DeckStyle, PLAIN_STYLE } from "./style.ts";

export const INCH = 914_400;
/** Of the program's own slides, in inches. On others, all is as much larger or smaller. */
const HEIGHT = 7.5;
/** Between the content and what stands around it. */
const GAP = 0.15;
/** Between the edge of a text's box and its words. */
const MARGIN = 0.1;

export interface PageLook {
  /** How large an inch of the new content is on this page. */
  scale: number;
  /** Whether each of the page's shapes belongs to its look. */
  kept: boolean[];
  /** Which of its texts takes the title; -1 if none does. */
  titleAt: number;
  /** Where there is room for the title. */
  head: Box;
  style: DeckStyle;
}

/** A shape with its place on a page that is `HEIGHT` high. */
interface Placed {
  shape: Element;
  box: Box;
}

const placeholderOf = (shape: Element) => child(childElements(shape)[0], "p:nvPr", "p:ph");
const roleOf = (shape: Element) =>
  placeholderOf(shape) ? (attribute(placeholderOf(shape), "type") ?? "body").replace("ctrTitle", "title") : "";
const isContent = ({ shape }: Placed) => !/^(|title|dt|ftr|sldNum)$/.test(roleOf(shape));
const isTitle = ({ shape }: Placed) => roleOf(shape) === "title";

/** Without what changes by itself, such as the page's number. */
const wordsOf = (shape: Element) =>
  descendants(shape, "a:t")
    .map((text) => (closest(text, "a:fld") ? "" : text.textContent))
    .join("")
    .trim();

export const shapesOf = (file: OfficeFile, part: string) =>
  childElements(child(file.xml(part).documentElement, "p:cSld", "p:spTree")).filter(
    ({ localName }) => !/^(nvGrpSpPr|grpSpPr|extLst)$/.test(localName!),
  );

/** The shape, or those in a group. A map of hundreds of countries counts as one. */
function membersOf(shape: Element): Element[] {
  if (shape.localName !== "grpSp") return [shape];
  const own = childElements(shape).filter(({ localName }) => !/^(nvGrpSpPr|grpSpPr)$/.test(localName!));
  const members = own.flatMap(membersOf);
  return members.length > 100 ? [shape] : members;
}

/** The size of a deck's pages, and where on them shapes stand. */
function measurePages({ file }: Deck) {
  const size = child(file.xml(file.main).documentElement, "p:sldSz");
  const scale = Number(attribute(size, "cy") ?? 7.5 * INCH) / INCH / HEIGHT;
  const width = Number(attribute(size, "cx") ?? 10 * INCH) / INCH / scale;
  const place = (shapes: readonly Element[], slide: Slide) =>
    shapes.flatMap((shape): Placed[] => {
      const found = placeOf(textLooks(file, slide, shape).chain);
      if (!found) return [];
      const [x, y, w, h] = [found.x, found.y, found.w, found.h].map((length) => length / INCH / scale);
      return [{ shape, box: { x: x!, y: y!, w: w!, h: h! } }];
    });
  return { file, scale, width, place };
}

type Pages = ReturnType<typeof measurePages>;

const isHead = ({ box }: Placed) => box.y + box.h < HEIGHT / 4;
const isFoot = ({ box }: Placed) => box.y > HEIGHT * 0.85;

/**
 * The shapes that new pages keep, and the text that takes their title. Many decks have bare layouts, and each page carries its
 * own bar, logo and title: then, the title is the largest text at the top, and what stands at the edges of several pages belongs
 * to the look. Of a page that no other one is like, it is what has no words.
 */
function findLook({ slides }: Deck, slide: Slide, { file, width, place }: Pages) {
  const own = place(shapesOf(file, slide.part), slide);
  const isInMiddle = ({ x, y, w, h }: Box) => y + h / 2 > HEIGHT / 3 && x < width / 2 && x + w > width / 2;
  const textsOf = (page: Slide) =>
    place(
      page.shapes.flatMap(({ kind, element }) => (kind === "text" ? element : [])),
      page,
    );
  const size = ({ shape }: Placed) => lookOf(child(shape, "p:txBody", "a:p"), textLooks(file, slide, shape).lists).size;
  const texts = textsOf(slide).sort((one, other) => size(other) - size(one) || other.box.w - one.box.w);
  const placeholder = texts.find((text) => isTitle(text) && !/^\d+$/.test(wordsOf(text.shape)));
  // That of a cover stands where other pages have their content, not beside it.
  const isCover = placeholder && isInMiddle(placeholder.box);
  const named = texts.filter(({ shape }) => !roleOf(shape) && /\p{L}{2}/u.test(wordsOf(shape)));
  // Some pages have theirs in a band at the foot. What is smaller there is a note.
  const atFoot = named.slice(0, 1).find((text) => isFoot(text) && size(text) > 18);
  const title = isCover ? undefined : (placeholder ?? named.find(isHead) ?? atFoot);

  const alike = slides.filter(
    (page) => page !== slide && title && textsOf(page).some(({ box }) => isSamePlace(box, title.box)),
  );
  const signOf = (shape: Element, { part }: Slide) => {
    const pictures = descendants(shape, "a:blip").map((blip) => {
      const target = file.relation(part, attribute(blip, "r:embed"))?.target;
      return target && file.has(target) ? file.bytes(target).length : 0;
    });
    return [wordsOf(shape), ...pictures].join("|");
  };
  const repeated = alike.flatMap((page) =>
    place(shapesOf(file, page.part), page).map(({ shape, box }) => ({ box, sign: signOf(shape, page) })),
  );
  const isAtSide = ({ box }: Placed) => box.x < 0.1 || box.x + box.w > width - 0.1;
  const bars = own.filter((one) => isAtSide(one) && one.box.w < width / 4);
  const looks = own.filter((one) => {
    const { shape, box } = one;
    if (title && (shape === title.shape || descendants(shape, "p:sp").includes(title.shape))) return true;
    if (roleOf(shape)) return !isTitle(one) && !isContent(one);
    if (!/^(sp|pic|grpSp|cxnSp)$/.test(shape.localName!)) return false;
    // Pictures on covers are large, too, but leave the words free.
    const least = descendants(shape, "a:blip").length > 0 ? 0.9 : 0.5;
    const isGround = box.w * box.h > width * HEIGHT * least && !wordsOf(shape);
    if (alike.length === 0) return !wordsOf(shape) && (isHead(one) || isFoot(one) || isGround);
    const isAside = isAtSide(one) || bars.some((bar) => shareOf(box, bar.box) > 0.9);
    const sign = signOf(shape, slide);
    return (
      (isHead(one) || isFoot(one) || isAside || isGround) &&
      repeated.some((other) => other.sign === sign && isSamePlace(other.box, box))
    );
  });
  return { title, looks: looks.map(({ shape }) => shape) };
}

export function readLook(deck: Deck, slide: Slide): PageLook {
  const { file } = deck;
  const pages = measurePages(deck);
  const { scale, width } = pages;
  const { parts, visible } = layersOf(file, slide.part);
  const theme = readTheme(file, parts[2], parts);
  const { title, looks } = findLook(deck, slide, pages);

  const place = (shapes: readonly Element[]) => pages.place(shapes, slide);
  const [own = [], inLayout = [], inMaster = []] = parts.map((part) => place(shapesOf(file, part)));
  const contents = [own, inLayout, inMaster].map((shapes) => shapes.filter(isContent).map(({ box }) => box));
  const isLarge = ({ w, h }: Box, share: number) => w * h > width * HEIGHT * share;

  // All that is drawn on the new pages, from the bottom up. What the layout has large below its own places for content is
  // their ground, and what lets most of the ground through is in nobody's way.
  const colorAt = ({ shape }: Placed) => colorOf(textLooks(file, slide, shape).chain, theme);
  const drawings = (part: string) => shapesOf(file, part).filter((shape) => !roleOf(shape));
  const behind = place(visible.slice(1).toReversed().flatMap(drawings).flatMap(membersOf)).filter(
    (one) => !isThin(colorAt(one)),
  );
  const before = place(looks.flatMap(membersOf)).filter(({ shape }) => shape !== title?.shape);
  const isGround = ({ box }: Placed) => isLarge(box, 0.08) && contents.flat().some((one) => shareOf(box, one) > 0.5);
  const fixed = [...behind.filter((one) => !isGround(one)), ...before].map(({ box }) => box);
  const freeOf = (room: Box, ...others: Box[]) =>
    freePart(room, [...fixed.filter((box) => shareOf(room, box) < 0.5), ...others], GAP);

  const usual = { x: width * 0.05, y: 0.45, w: width * 0.9, h: 6.4 };
  const top = freeOf(usual);
  const { row, head } = title
    ? findHead(title, slide, pages, freeOf)
    : { row: { ...top, h: 0.9 }, head: { ...top, h: 0.9 } };
  // A cover has no title here, and what stands below its own one has no room for more.
  const [ofPage, ofLayout, ofMaster] = contents.map((boxes) => {
    const all = boxes.length > 0 ? aroundAll(boxes) : undefined;
    return all && isLarge(all, 0.25) ? all : undefined;
  });
  const [larger] = [ofPage, ofLayout]
    .flatMap((box) => box ?? [])
    .sort((one, other) => other.w * other.h - one.w * one.h);
  // Without places for it, content begins where that of the page does.
  const begin = Math.min(...own.flatMap(({ shape, box }) => (looks.includes(shape) ? [] : box.y)));
  const isBelow = title && begin > usual.y && begin < HEIGHT / 3;
  const rest = isBelow ? { ...usual, y: begin, h: usual.y + usual.h - begin } : usual;
  const room = (title && (larger ?? (isTitle(title) ? ofMaster : undefined))) ?? rest;
  const free = freeOf(room, row.w > width / 2 ? { ...row, x: 0, w: width } : row);
  // Beside a bar, it begins below the title's first letter.
  const indent = free.x > room.x && head.x > free.x && head.x < free.x + 0.5 ? head.x - free.x : 0;
  const body = { ...free, x: free.x + indent, w: free.w - indent };

  // The content lies on the uppermost shape below all of it, or on the page's ground.
  const ground = groundOf(file, parts, theme);
  const papers = [...behind, ...before]
    .filter(({ box }) => shareOf(body, box) > 0.9)
    .flatMap((one) => (descendants(one.shape, "a:blip").length > 0 ? PICTURE : (colorAt(one) ?? [])));
  const paper = papers.at(-1) ?? (ground.picture ? PICTURE : (ground.color ?? "#FFFFFF"));
  const isPlain = (one: Placed) => wordsOf(one.shape) && !looks.includes(one.shape) && !colorAt(one);
  // The first of a page's own text boxes is often a heading in colour. Only on a picture, it says more than layout and theme.
  const inLook = [...inLayout, ...inMaster].find(isContent);
  const hasLook = title && isTitle(title) && paper !== PICTURE;
  const text = (own.find(isContent) ?? (hasLook ? inLook : (own.find(isPlain) ?? inLook)))?.shape;
  const ink = text && inkOf(text, textLooks(file, slide, text).lists, theme);
  const { colors, chartColors } = pageColors(theme, paper === PICTURE ? undefined : paper, ink);
  return {
    scale,
    kept: shapesOf(file, slide.part).map((shape) => looks.includes(shape)),
    titleAt: title ? descendants(file.xml(slide.part), "p:sp").indexOf(title.shape) : -1,
    head,
    style: {
      ...PLAIN_STYLE,
      colors,
      chartColors,
      isOnPicture: paper === PICTURE,
      page: {
        ...PLAIN_STYLE.page,
        title: { ...PLAIN_STYLE.page.title, ...head, color: paper === PICTURE ? colors.ink : colors.accent },
        body,
      },
    },
  };
}

/** The part of a title's box that the pictures of layout and master leave free. */
export function readHead(deck: Deck, slide: Slide, shape: Element): Pick<PageLook, "head" | "scale"> | undefined {
  const pages = measurePages(deck);
  const drawn = layersOf(deck.file, slide.part).visible.slice(1);
  const pictures = drawn.flatMap((part) => shapesOf(deck.file, part).filter((one) => isElement(one, "p:pic")));
  const [[title], logos] = [pages.place([shape], slide), pages.place(pictures, slide)];
  const isBeside = ({ box }: Placed) => shareOf(title!.box, box) > 0 && shareOf(title!.box, box) < 0.5;
  if (!title || !logos.some(isBeside)) return undefined;
  const freeOf = (room: Box) =>
    freePart(
      room,
      logos.filter(isBeside).map(({ box }) => box),
      GAP,
    );
  const { head } = findHead(title, slide, pages, freeOf);
  return head.w < title.box.w - MARGIN ? { head, scale: pages.scale } : undefined;
}

/** The row that a title takes, and the part of it that has room for words. A centred one keeps its middle. */
function findHead(title: Placed, slide: Slide, { file, width }: Pages, freeOf: (room: Box) => Box) {
  const { shape, box } = title;
  const [paragraph] = descendants(shape, "a:p");
  const { looks } = lookOf(paragraph, textLooks(file, slide, shape).lists);
  const isCentred = inherited(looks, "algn") === "ctr";
  // A text box is often only as wide as the words that it had, but a ribbon has its size.
  const isRibbon = (["a:solidFill", "a:gradFill"] as const).some((fill) => child(shape, "p:spPr", fill));
  const left = isCentred ? width * 0.04 : box.x;
  const row = isTitle(title) || isRibbon ? box : { ...box, x: left, w: Math.max(box.w, width * 0.96 - left) };
  const free = freeOf({ ...row, x: row.x + MARGIN, w: row.w - 2 * MARGIN });
  const middle = box.x + box.w / 2;
  const half = Math.min(middle - free.x, free.x + free.w - middle);
  const [x, w] = isCentred && half > 0 ? [middle - half, 2 * half] : [free.x, free.w];
  return { row, head: { ...free, x: x - MARGIN, w: w + 2 * MARGIN } };
}

/** In place of a colour, which only a browser could find out. */
const PICTURE = "picture";
/** Whether a colour lets most of what lies below it through. */
const isThin = (color = "") => Number.parseInt(color.slice(7) || "ff", 16) < 128;
