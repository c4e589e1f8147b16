// The numbers that Word puts before paragraphs by itself, such as "第三条". They are not in the text, but people speak of them.
import type { OfficeFile } from "../office-file.ts";
import { attribute, childElements, closest, descendants, type Element, isElement } from "../xml.ts";
import { countLists, type ListLevel } from "./list-numbers.ts";

type NumberReader = (paragraph: Element, style: Element | undefined) => string | undefined;
/** What `countLists` has to know of a paragraph. */
type ListEntry = Parameters<ReturnType<typeof countLists>>;
/** Word writes the next one for paragraphs without a number. */
const LAST_LEVEL = 8;

type FindStyle = (id: string | undefined) => Element | undefined;

/**
 * The returned function counts, so it must be called once for each paragraph, in order. It returns "-" for a bullet.
 */
export function readNumbers(file: OfficeFile, styles: FindStyle): NumberReader {
  const findEntry = findListEntries(file, styles);
  const count = countLists();
  return (paragraph, style) => {
    const entry = findEntry(paragraph, style);
    return entry && count(...entry);
  };
}

/** For whoever counts the same paragraphs several times: finding out how they are numbered takes longer than counting. */
export function findListEntries(
  file: OfficeFile,
  styles: FindStyle,
): (paragraph: Element, style: Element | undefined) => ListEntry | undefined {
  const part = file.relations(file.main).find(({ kind }) => kind === "numbering")?.target;
  if (!part || !file.has(part)) return () => undefined;
  const root = file.xml(part).documentElement;
  const lists = new Map(childElements(root, "w:abstractNum").map((list) => [attribute(list, "w:abstractNumId"), list]));
  const uses = new Map(childElements(root, "w:num").map((use) => [attribute(use, "w:numId"), use]));

  /** A list can take everything from another one, which belongs to a style. They share their numbers. */
  function findList(use: Element | undefined): string | undefined {
    const id = value(use, "w:abstractNumId");
    const style = styles(value(lists.get(id), "w:numStyleLink"));
    const owner = uses.get(value(numberingOf(style), "w:numId"));
    return owner && owner !== use ? (value(owner, "w:abstractNumId") ?? id) : id;
  }

  return (paragraph, style) => {
    if (isDeleted(paragraph)) return undefined;
    const holders = listHolders(paragraph, style, styles);
    // Each is taken over by itself. A style often names another list than the one it is based on, but no level.
    const find = (name: "w:numId" | "w:ilvl") =>
      holders.map((holder) => value(numberingOf(holder), name)).find((found) => found !== undefined);
    const use = uses.get(find("w:numId"));
    const level = Number(find("w:ilvl") ?? 0);
    const listId = findList(use);
    const list = lists.get(listId);
    if (!use || !list || listId === undefined || level > LAST_LEVEL) return undefined;

    const overrides = new Map(
      childElements(use, "w:lvlOverride").map((entry) => [Number(attribute(entry, "w:ilvl")), entry]),
    );
    const all = childElements(list, "w:lvl");
    const restart = value(overrides.get(level), "w:startOverride");
    const levels = Array.from({ length: level + 1 }, (_, index) => {
      const [own] = childElements(overrides.get(index), "w:lvl");
      return readLevel(own ?? all.find((entry) => attribute(entry, "w:ilvl") === String(index)));
    });
    return [listId, attribute(use, "w:numId")!, levels, restart === undefined ? undefined : Number(restart)];
  };
}

/** Whole paragraphs whose deletion Word has marked don't count, since their text isn't shown either. */
function isDeleted(paragraph: Element): boolean {
  const mark = childElements(childElements(paragraph, "w:pPr")[0], "w:rPr")[0];
  const isMarked = childElements(mark).some((change) => isElement(change, "w:del") || isElement(change, "w:moveFrom"));
  return isMarked && descendants(paragraph, "w:t").every((text) => closest(text, "w:moveFrom"));
}

const numberingOf = (holder: Element | undefined) => childElements(childElements(holder, "w:pPr")[0], "w:numPr")[0];

/** Returns the paragraph and its styles. */
function listHolders(paragraph: Element, style: Element | undefined, styles: FindStyle): Element[] {
  const holders: Element[] = [];
  for (let holder: Element | undefined = paragraph; holder && !holders.includes(holder); ) {
    holders.push(holder);
    holder = holder === paragraph ? style : styles(value(holder, "w:basedOn"));
  }
  return holders;
}

function readLevel(level: Element | undefined): ListLevel {
  const [digits] = childElements(level, "w:isLgl");
  const restartsBelow = value(level, "w:lvlRestart");
  return {
    isInDigits: digits !== undefined && !/^(0|false|off)$/.test(attribute(digits, "w:val") ?? ""),
    start: Number(value(level, "w:start") ?? 1),
    format: value(level, "w:numFmt") ?? "decimal",
    text: value(level, "w:lvlText") ?? "",
    restartsBelow: restartsBelow === undefined ? undefined : Number(restartsBelow),
  };
}

function value(parent: Element | undefined, name: `w:${string}`): string | undefined {
  return attribute(childElements(parent, name)[0], "w:val");
}
