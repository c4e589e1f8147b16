// The numbers that Word puts before paragraphs by itself, such as "第三条". They are not in the text, but people speak of them.
import type { OfficeFile } from "../office-file.ts";
import { attribute, childElements, type Element } from "../xml.ts";

interface Level {
  start: number;
  format: string;
  /** "%1.%2" stands for the numbers of the first two levels. */
  text: string;
  /** Contracts number "第三条" and below it "3.1": such a level writes the numbers above it in digits too. */
  isInDigits: boolean;
}

type NumberReader = (paragraph: Element, style: Element | undefined) => string | undefined;
type FindStyle = (id: string | undefined) => Element | undefined;

const DIGITS = "零一二三四五六七八九";
const STEMS = "甲乙丙丁戊己庚辛壬癸";

/** The reader must see every paragraph once, in order: it counts. It returns "-" for a bullet. */
export function readNumbers(file: OfficeFile, styles: FindStyle): NumberReader {
  const part = file.relations(file.main).find(({ kind }) => kind === "numbering")?.target;
  if (!part || !file.has(part)) return () => undefined;
  const root = file.xml(part).documentElement;
  const lists = new Map(childElements(root, "w:abstractNum").map((list) => [attribute(list, "w:abstractNumId"), list]));
  const uses = new Map(childElements(root, "w:num").map((use) => [attribute(use, "w:numId"), use]));
  const counters = new Map<string, number[]>();
  const begun = new Set<string>();

  return (paragraph, style) => {
    const { use: useId, level } = findNumbering(paragraph, style, styles);
    const use = uses.get(useId);
    const listId = value(use, "w:abstractNumId");
    const list = lists.get(listId);
    if (!use || !list || listId === undefined) return undefined;

    const override = childElements(use, "w:lvlOverride").find((entry) => attribute(entry, "w:ilvl") === String(level));
    const restart = value(override, "w:startOverride");
    const counts = counters.get(listId) ?? [];
    counters.set(listId, counts);
    const levels = [...Array(level + 1).keys()].map((index) => readLevel(list, index));
    // Lists of one definition count on together, until one of them says that it begins anew.
    const begins = restart !== undefined && !begun.has(`${useId} ${level}`);
    begun.add(`${useId} ${level}`);
    const before = begins ? Number(restart) - 1 : (counts[level] ?? levels[level]!.start - 1);
    counts[level] = before + 1;
    counts.length = level + 1;

    const { format, text, isInDigits } = levels[level]!;
    if (format === "bullet") return "-";
    return text.replace(/%(\d)/g, (_, digit: string) => {
      const index = Number(digit) - 1;
      const entry = levels[index];
      return entry ? formatNumber(counts[index] ?? entry.start, isInDigits ? "decimal" : entry.format) : "";
    });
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

function readLevel(list: Element, index: number): Level {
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

export function formatNumber(number: number, format: string): string {
  switch (format) {
    case "chineseCounting":
    case "chineseCountingThousand":
    case "ideographDigital":
    case "japaneseCounting":
    case "taiwaneseCountingThousand":
      return chineseNumber(number);
    case "ideographTraditional":
      return STEMS[number - 1] ?? String(number);
    case "decimalEnclosedCircle":
    case "decimalEnclosedCircleChinese":
      return number <= 20 ? String.fromCodePoint(0x245f + number) : String(number);
    case "lowerLetter":
    case "upperLetter": {
      const letter = String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
      return format === "upperLetter" ? letter.toUpperCase() : letter;
    }
    case "lowerRoman":
      return romanNumber(number).toLowerCase();
    case "upperRoman":
      return romanNumber(number);
    case "decimalZero":
      return String(number).padStart(2, "0");
    case "none":
      return "";
    default:
      return String(number);
  }
}

function chineseNumber(number: number): string {
  if (number > 999) return String(number);
  const [hundreds, tens, ones] = [Math.floor(number / 100), Math.floor(number / 10) % 10, number % 10];
  const head = hundreds ? `${DIGITS[hundreds]}百` : "";
  const middle = tens ? `${tens === 1 && !hundreds ? "" : DIGITS[tens]}十` : hundreds && ones ? "零" : "";
  return head + middle + (ones || number === 0 ? DIGITS[ones] : "");
}

function romanNumber(number: number): string {
  const steps: [number, string][] = [
    [100, "C"],
    [90, "XC"],
    [50, "L"],
    [40, "XL"],
    [10, "X"],
    [9, "IX"],
    [5, "V"],
    [4, "IV"],
    [1, "I"],
  ];
  let text = "";
  let rest = number;
  for (const [worth, letters] of steps) {
    text += letters.repeat(Math.floor(rest / worth));
    rest %= worth;
  }
  return text;
}
