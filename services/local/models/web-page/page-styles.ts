// What a page's own style sheets say about how its texts stand on the screen. Sheets in other files aren't read.
import type { PageElement } from "./page-tree.ts";

/** A part of a selector, such as "div.note", and whether it must be the parent of the next one. */
interface Step {
  name: string;
  id: string;
  classes: string[];
  isParent: boolean;
}

interface Rule {
  steps: Step[];
  style: string;
  /** Rules with more count more than others. Of two with the same, the later one counts. */
  weight: number;
  place: number;
}

const LONGEST_SHEETS = 500_000;
/** For elements of one name or class. */
const MOST_RULES = 100;
/** Blocks that hold other rules, such as those for printing or for narrow screens. */
const NESTED = /@([^{};]*)\{((?:[^{}]*\{[^{}]*\})*[^{}]*)\}/g;
/** In pixels. */
const WINDOW_WIDTH = 1280;
const FONT_SIZE = 16;
/** Such as "(min-width: 768px)", which is also written as "(width >= 768px)". */
const WIDTH = /\((min-width\s*:|max-width\s*:|width\s*[<>]=?)\s*([\d.]+)(px|r?em)\s*\)/gi;
const IMPORTANT = /!\s*important/i;
const USEFUL = /(?:^|[;\s])(?:display|visibility|white-space|float|margin(?:-left|-right)?)\s*:/i;

/** Returns all that the sheets say about an element, the most important last. */
export function readSheets(sheets: string): (element: PageElement) => string {
  const byKey = new Map<string, Rule[]>();
  let place = 0;
  // Ends with a whole rule, since looking for the end of half an embedded font would take minutes.
  const plain = sheets
    .slice(0, sheets.lastIndexOf("}", LONGEST_SHEETS) + 1)
    .replace(/\/\*[\s\S]*?\*\//g, "")
    .replace(NESTED, (_, condition: string, rules: string) => (holds(condition) ? rules : ""));
  for (const [, selectors = "", style = ""] of plain.matchAll(/([^{}]+)\{([^{}]*)\}/g)) {
    if (!USEFUL.test(style)) continue;
    const styles = splitByImportance(style);
    for (const selector of selectors.split(",")) {
      const steps = readSelector(selector.trim());
      const last = steps?.at(-1);
      if (!steps || !last) continue;
      const key = last.id ? `#${last.id}` : last.classes[0] ? `.${last.classes[0]}` : last.name;
      const rules = byKey.get(key) ?? [];
      if (rules.length < MOST_RULES) {
        rules.push(...styles.map((style) => ({ steps, style, weight: weightOf(steps, style), place: place++ })));
      }
      byKey.set(key, rules);
    }
  }
  return (element) => {
    if (byKey.size === 0) return "";
    const { id = "" } = element.attributes;
    const keys = [element.name, ...element.classes.map((name) => `.${name}`), `#${id}`];
    return keys
      .flatMap((key) => byKey.get(key) ?? [])
      .filter(({ steps }) => matches(element, steps))
      .sort((a, b) => a.weight - b.weight || a.place - b.place)
      .map(({ style }) => style)
      .join(";");
  };
}

function splitByImportance(style: string): string[] {
  const declarations = style.split(";");
  const isImportant = (declaration: string) => IMPORTANT.test(declaration);
  const [important, others] = [declarations.filter(isImportant), declarations.filter((each) => !isImportant(each))];
  return [important.join(";"), others.join(";")].filter((part) => USEFUL.test(part));
}

const weightOf = (steps: readonly Step[], style: string) =>
  steps.reduce(
    (sum, { id, classes, name }) => sum + (id ? 10_000 : 0) + classes.length * 100 + (name ? 1 : 0),
    IMPORTANT.test(style) ? 1_000_000 : 0,
  );

/** Whether rules such as those of "@media screen and (min-width: 768px)" count in a window on a computer. */
export function holds(condition: string): boolean {
  const queries = /^media\b(.*)/is.exec(condition)?.[1]?.split(",") ?? [];
  return queries.some((query) => {
    const others = query.replace(WIDTH, (fitting, limit, size, unit) => {
      const width = Number(size) * (unit === "px" ? 1 : FONT_SIZE);
      return (/min|>/i.test(limit) ? width <= WINDOW_WIDTH : width >= WINDOW_WIDTH) ? "" : fitting;
    });
    return /^(?:\s|\b(?:only|screen|all|and)\b)*$/i.test(others);
  });
}

/** Undefined if it has conditions that can't be told here, such as ":hover". */
function readSelector(selector: string): Step[] | undefined {
  if (!/^(?:[\w\-.#\s>]|\\[^\w\s])+$/.test(selector)) return undefined;
  const parts = selector
    .replace(/\s*>\s*/g, "> ")
    .split(/\s+/)
    .filter(Boolean);
  return parts.map((part) => ({
    name: /^[\w-]+/.exec(part)?.[0].toLowerCase() ?? "",
    id: /#([\w-]+)/.exec(part)?.[1] ?? "",
    // Such as "md:block", which is written as ".md\:block".
    classes: Array.from(part.matchAll(/(?<!\\)\.((?:[\w-]|\\.)+)/g), ([, name]) => name!.replaceAll("\\", "")),
    isParent: part.endsWith(">"),
  }));
}

/** Of several elements around this one that fit a step, the nearest is taken. */
function matches(element: PageElement, steps: readonly Step[]): boolean {
  let at: PageElement | undefined = element;
  for (let index = steps.length - 1; index >= 0; index--) {
    const isParent = steps[index]!.isParent || index === steps.length - 1;
    while (at && !isParent && !fits(at, steps[index]!)) at = at.parent;
    if (!at || !fits(at, steps[index]!)) return false;
    at = at.parent;
  }
  return true;
}

const fits = (element: PageElement, { name, id, classes }: Step) =>
  (!name || name === element.name) &&
  (!id || id === element.attributes.id) &&
  classes.every((each) => element.classes.includes(each));
