// The numbers that Word puts before paragraphs by itself, such as "第三条". They are not in the text, but people speak of them.
import type { OfficeFile } from "../office-file.ts";
import { attribute, childElements, type Element } from "../xml.ts";
import { countLists, type ListLevel } from "./list-numbers.ts";

type NumberReader = (paragraph: Element, style: Element | undefined) => string | undefined;
type FindStyle = (id: string | undefined) => Element | undefined;

/**
 * The returned function counts, so it must be called once for each paragraph, in order. It returns "-" for a bullet.
 */
export function readNumbers(file: OfficeFile, styles: FindStyle): NumberReader {
  const part = file.relations(file.main).find(({ kind }) => kind === "numbering")?.target;
  if (!part || !file.has(part)) return () => undefined;
  const root = file.xml(part).documentElement;
  const lists = new Map(childElements(root, "w:abstractNum").map((list) => [attribute(list, "w:abstractNumId"), list]));
  const uses = new Map(childElements(root, "w:num").map((use) => [attribute(use, "w:numId"), use]));
  const count = countLists();

  return (paragraph, style) => {
    const { use: useId, level } = findNumbering(paragraph, style, styles);
    const use = uses.get(useId);
    const listId = value(use, "w:abstractNumId");
    const list = lists.get(listId);
    if (!use || !list || listId === undefined) return undefined;

    const override = childElements(use, "w:lvlOverride").find((entry) => attribute(entry, "w:ilvl") === String(level));
    const restart = value(override, "w:startOverride");
    const levels = Array.from({ length: level + 1 }, (_, index) => readLevel(list, index));
    return count(listId, useId!, levels, restart === undefined ? undefined : Number(restart));
  };
}

function findNumbering(
  paragraph: Element,
  style: Element | undefined,
  styles: FindStyle,
): { use?: string; level: number } {
  let level: string | undefined;
  const seen = new Set<Element>();
  for (let holder: Element | undefined = paragraph; holder && !seen.has(holder); ) {
    seen.add(holder);
    const [numbering] = childElements(childElements(holder, "w:pPr")[0], "w:numPr");
    level ??= value(numbering, "w:ilvl");
    const use = value(numbering, "w:numId");
    if (use !== undefined) return { use, level: Number(level ?? 0) };
    holder = holder === paragraph ? style : styles(value(holder, "w:basedOn"));
  }
  return { level: 0 };
}

function readLevel(list: Element, index: number): ListLevel {
  const level = childElements(list, "w:lvl").find((entry) => attribute(entry, "w:ilvl") === String(index));
  const [digits] = childElements(level, "w:isLgl");
  return {
    isInDigits: digits !== undefined && !/^(0|false|off)$/.test(attribute(digits, "w:val") ?? ""),
    start: Number(value(level, "w:start") ?? 1),
    format: value(level, "w:numFmt") ?? "decimal",
    text: value(level, "w:lvlText") ?? "",
  };
}

function value(parent: Element | undefined, name: `w:${string}`): string | undefined {
  return attribute(childElements(parent, name)[0], "w:val");
}
