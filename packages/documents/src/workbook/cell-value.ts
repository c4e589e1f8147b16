// What a cell holds, and what people see of it.
import { readEntities } from "../xml-text.ts";
import type { Cell } from "./cells.ts";
import { numberText } from "./engine/number-text.ts";
import { decodeEscapes } from "./texts.ts";
import { CellError, DAYS_TO_1904, readMoment, type Value } from "./values.ts";

/** `textOf` gives the texts that cells share, by their numbers. */
export function readValue({ type, value, inline }: Cell, textOf: (number: number) => string, from1904: boolean): Value {
  if (type === "inlineStr") return inline && plainInline(inline);
  // Python leaves the results of formulas to Excel, and writes empty ones.
  if (value === undefined || (value === "" && type !== "str")) return undefined;
  switch (type) {
    case "s":
      return textOf(Number(value));
    case "str":
      return decodeEscapes(value);
    case "b":
      return value === "1" || value === "true";
    case "e":
      return new CellError(value);
    case "d":
      return readMoment(value.replace(/(\.\d+)?Z?$/, ""), from1904)?.value ?? value;
    default:
      return Number(value);
  }
}

function plainInline(xml: string): string {
  const written = xml.replace(/<((?:\w+:)?rPh)\b[\s\S]*?<\/\1>/g, "");
  const texts = [...written.matchAll(/<(?:\w+:)?t\b[^>]*>([^<]*)</g)].map(([, text = ""]) => text);
  return decodeEscapes(readEntities(texts.join("")));
}

/** Whether the file has a result for a formula. An empty one is none, unless it is a text. */
export function hasResult({ value, type }: Cell): boolean {
  return Boolean(value) || (value === "" && type === "str");
}

/** As Excel shows it. A number without a format is written out in full, since it may be that of an order. */
export function shownText(value: Value, format: string, from1904: boolean): string {
  if (value === undefined) return "";
  if (value instanceof CellError) return value.code;
  if (typeof value === "boolean") return value ? "TRUE" : "FALSE";
  if (typeof value === "string") return value;
  if (!/^(General|@|)$/i.test(format)) {
    try {
      const text = numberText(value, format, from1904 ? DAYS_TO_1904 : 0).trim();
      // Excel shows "####" for a date that doesn't exist.
      if (!/^#+$/.test(text)) return text;
    } catch {
      // The number is then shown without its format.
    }
  }
  return String(Number(value.toPrecision(15)));
}
