// An existing deck: its slides in order, and on each the shapes that people see, with numbers.
import { OfficeFile, type OfficeUse } from "../office-file.ts";
import { attribute, child, childElements, descendants, type Element, isElement } from "../xml.ts";

export interface Deck {
  file: OfficeFile;
  slides: Slide[];
}

export interface Slide {
  part: string;
  /** Its place in the deck's list of slides. */
  entry: Element;
  /** Shape 1 is the first. */
  shapes: Shape[];
}

export interface Shape {
  kind: "text" | "table" | "picture" | "chart" | "other";
  /** What it is for, such as "标题", or its own name. */
  label: string;
  element: Element;
}

const ROLES: Partial<Record<string, string>> = {
  title: "标题",
  ctrTitle: "标题",
  subTitle: "副标题",
  body: "正文",
  dt: "日期",
  ftr: "页脚",
  sldNum: "页码",
};

export function openDeck(bytes: Uint8Array, use?: OfficeUse): Deck {
  const file = new OfficeFile(bytes, "pptx", use);
  const relations = file.relations(file.main);
  const list = file.has(file.main) ? child(file.xml(file.main).documentElement, "p:sldIdLst") : undefined;
  const slides = childElements(list, "p:sldId").flatMap((entry): Slide[] => {
    const part = relations.find(({ id }) => id === attribute(entry, "r:id"))?.target;
    return part && file.has(part) ? [{ part, entry, shapes: shapesOf(file, part) }] : [];
  });
  return { file, slides: slides.length > 0 || use === undefined ? slides : slidesByName(file) };
}

/** Finds the slides of a damaged file without a list of slides. */
function slidesByName(file: OfficeFile): Slide[] {
  const numberOf = (part: string) => Number(/\d+/.exec(part)![0]);
  const parts = file.list(/^ppt\/slides\/slide\d+\.xml$/).sort((one, other) => numberOf(one) - numberOf(other));
  return parts.map((part) => ({ part, entry: file.xml(part).documentElement!, shapes: shapesOf(file, part) }));
}

const shapesOf = (file: OfficeFile, part: string) =>
  listShapes(child(file.xml(part).documentElement, "p:cSld", "p:spTree"));

/** Lists all shapes, including those in groups. */
function listShapes(parent: Element | undefined): Shape[] {
  return childElements(parent).flatMap((element): Shape[] => {
    if (isElement(element, "p:grpSp")) return listShapes(element);
    if (isElement(element, "mc:AlternateContent")) return listShapes(child(element, "mc:Choice"));
    const label = labelOf(element);
    if (isElement(element, "p:pic")) return [{ kind: "picture", label, element }];
    if (isElement(element, "p:sp")) return child(element, "p:txBody") ? [{ kind: "text", label, element }] : [];
    if (!isElement(element, "p:graphicFrame")) return [];
    const kind =
      descendants(element, "a:tbl").length > 0
        ? "table"
        : descendants(element, "c:chart").length > 0
          ? "chart"
          : "other";
    return [{ kind, label, element }];
  });
}

function labelOf(element: Element): string {
  const [first] = childElements(element);
  const role = attribute(child(first, "p:nvPr", "p:ph"), "type");
  const known = child(first, "p:nvPr", "p:ph") ? ROLES[role ?? "body"] : undefined;
  if (known) return known;
  return isElement(element, "p:sp") ? "文字" : (attribute(child(first, "p:cNvPr"), "name") ?? "");
}

/**
 * The shapes that hold the words of a slide's notes: first the one that PowerPoint offers, then the text boxes that
 * people, or other programs, have put beside it.
 */
export function notesShapes({ file }: Deck, { part }: Slide): Element[] {
  const notes = file.relations(part).find(({ kind }) => kind === "notesSlide")?.target;
  if (!notes || !file.has(notes)) return [];
  const texts = descendants(file.xml(notes), "p:sp").filter((shape) => child(shape, "p:txBody"));
  const roleOf = (shape: Element) => child(shape, "p:nvSpPr", "p:nvPr", "p:ph");
  return [
    ...texts.filter((shape) => attribute(roleOf(shape), "type") === "body"),
    ...texts.filter((shape) => !roleOf(shape)),
  ];
}

/** What stands on many slides without being part of one, such as a deck's name at their foot. */
export function repeatedTexts(file: OfficeFile, slides: readonly string[]): Element[] {
  const partsOf = (parts: readonly string[], wanted: string) => [
    ...new Set(
      parts.flatMap((part) => file.relations(part).flatMap(({ kind, target }) => (kind === wanted ? target : []))),
    ),
  ];
  const layouts = partsOf(slides, "slideLayout");
  return [...partsOf(layouts, "slideMaster"), ...layouts].flatMap((part) =>
    listShapes(child(file.xml(part).documentElement, "p:cSld", "p:spTree"))
      // The text of an empty placeholder only says what belongs there, so it is left out.
      .filter(({ kind, element }) => kind === "text" && descendants(element, "p:ph").length === 0)
      .flatMap(({ element }) => paragraphsOf(element)),
  );
}

export function paragraphsOf(shape: Element): Element[] {
  return childElements(child(shape, "p:txBody"), "a:p");
}

export function tableRows(shape: Element): Element[][] {
  return descendants(shape, "a:tr").map((row) => childElements(row, "a:tc"));
}
