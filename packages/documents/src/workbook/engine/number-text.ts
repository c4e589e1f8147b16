// Numbers in the formats of workbooks, as TEXT writes them in a Chinese Excel.
import { format } from "numfmt";
import { isDateFormat } from "../formats.ts";
import { CellError } from "../values.ts";
import { FAULT, readFigure, type Scalar, tidy, toText } from "./values.ts";

/** "[DBNum1]" is for reading, "[DBNum2]" for cheques. */
const WORDS = {
  1: { digits: "〇一二三四五六七八九", units: ["", "十", "百", "千"], zero: "〇" },
  2: { digits: "零壹贰叁肆伍陆柒捌玖", units: ["", "拾", "佰", "仟"], zero: "零" },
};
type WordKind = keyof typeof WORDS;

/** "一百二十三": each four digits have their own unit. */
function inWords(number: number, kind: WordKind): string {
  const { digits, units, zero } = WORDS[kind];
  const [whole = "", rest = ""] = String(Math.abs(tidy(number))).split(".");
  let words = "";
  let isGap = false;
  for (const [index, digit] of [...whole].entries()) {
    const left = whole.length - 1 - index;
    if (digit === "0") isGap = true;
    else {
      words += (isGap && words ? zero : "") + digits[Number(digit)] + units[left % 4];
      isGap = false;
    }
    const isFilled = Number(whole.slice(Math.max(0, index - 3), index + 1)) > 0;
    if (left > 0 && left % 4 === 0 && isFilled) words += left % 8 === 0 ? "亿" : "万";
  }
  return (number < 0 ? "-" : "") + (words || zero) + (rest && `.${inDigits(rest, kind)}`);
}

const inDigits = (text: string, kind: WordKind) => text.replace(/\d/g, (digit) => WORDS[kind].digits[Number(digit)]!);

/** "二〇二六年十二月二十四日": a year by its digits, and what is smaller as one says it. */
const dayInWords = (text: string, kind: WordKind) =>
  text.replace(/\d+/g, (part) =>
    part.length > 2 ? inDigits(part, kind) : inWords(Number(part), kind).replace(/^一(?=十)/, ""),
  );

const WEEK = "日一二三四五六";
/** The names of the halves of a day in a Chinese Excel. */
const HALVES = "上午/下午";
/** A format can have parts for numbers below zero, for zero and for texts. */
const PART_END = /;(?=(?:[^"]*"[^"]*")*[^"]*$)/;

/** `daysTo1904` is for workbooks whose days begin then. */
export function numberText(value: Scalar, code: string, daysTo1904 = 0): string {
  if (value instanceof CellError) throw value;
  const text = typeof value === "boolean" ? toText(value) : value;
  const figure = typeof text === "string" ? (readFigure(text) ?? text) : text;
  if (code === "") return "";
  // The library takes the minutes of times below zero from a whole hour: -0:15 would be "-0:45".
  if (typeof figure === "number" && figure < 0 && /\[[hms]+\]/i.test(code)) {
    const [above = "", below = "@"] = code.split(PART_END);
    // Such a part is for texts.
    return below.includes("@") ? `-${numberText(-figure, above)}` : numberText(-figure, below);
  }
  const kind = Number(/\[DBNum([12])\]/i.exec(code)?.[1]) as WordKind;
  const plain = code
    .replace(/\[DBNum\d\]|\[\$-[0-9A-F]+\]/gi, "")
    // Only the sign is that of another country.
    .replace(/\[\$([^\]-]+)-[0-9A-F]+\]/gi, '"$1"')
    .replaceAll("G/通用格式", "General")
    .replaceAll(HALVES, "AM/PM")
    .replace(/"[^"]*"|\\.|!(.)/g, (all, next?: string) => (next ? `\\${next}` : all))
    .replace(/"[^"]*"|a{3,4}/gi, (part) => {
      if (part.startsWith('"') || typeof figure !== "number") return part;
      const day = WEEK.at((Math.floor(figure + daysTo1904) + 6) % 7);
      return `"${part.length === 4 ? "星期" : ""}${day}"`;
    });
  if (kind && typeof figure === "number" && /^(General)?$/i.test(plain)) return inWords(figure, kind);
  const isDate = isDateFormat(plain) && !/\[[hms]+\]/i.test(plain);
  try {
    const text = format(plain, typeof figure === "number" && isDate ? figure + daysTo1904 : (figure ?? 0));
    if (code.includes(HALVES)) return text.replace("AM", "上午").replace("PM", "下午");
    if (!kind) return text;
    return isDate ? dayInWords(text, kind) : inDigits(text, kind);
  } catch {
    // Excel too refuses a format that it can't read.
    throw FAULT.value;
  }
}
