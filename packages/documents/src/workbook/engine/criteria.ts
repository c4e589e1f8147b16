// The conditions of SUMIFS and its like: ">=100", "华东*", "<>".
import { CellError } from "../values.ts";
import { compare, plainNumber, readFigure, type Scalar } from "./values.ts";

const COMPARISONS: Record<string, (order: number) => boolean> = {
  "=": (order) => order === 0,
  "<>": (order) => order !== 0,
  "<": (order) => order < 0,
  ">": (order) => order > 0,
  "<=": (order) => order <= 0,
  ">=": (order) => order >= 0,
};

/** "*" stands for any letters, "?" for one, and "~" before them for themselves. */
export function wildcards(text: string, isWhole = true): RegExp {
  const source = text.replace(/~([*?~])|[*?]|[\\^$.|+()[\]{}]/g, (all, literal?: string) => {
    if (all === "*") return "[\\s\\S]*";
    return all === "?" ? "[\\s\\S]" : `\\${literal ?? all}`;
  });
  return new RegExp(isWhole ? `^${source}$` : source, "i");
}

export function hasWildcards(text: string): boolean {
  return /[*?~]/.test(text);
}

/** Whether a cell meets the condition. */
export function readCriterion(given: Scalar): (value: Scalar) => boolean {
  if (given instanceof CellError) return (value) => value instanceof CellError && value.code === given.code;
  if (typeof given !== "string") return equals(given ?? 0);
  const [, operator, text = ""] = /^(<>|<=|>=|<|>|=)?([\s\S]*)$/.exec(given)!;
  if (text === "") {
    if (operator === undefined) return (value) => value === null || value === "";
    return operator === "<>" ? (value) => value !== null : (value) => operator === "=" && value === null;
  }
  const wanted = /^(true|false)$/i.test(text) ? text.length === 4 : (readFigure(text) ?? text);
  if (operator === undefined || operator === "=") return equals(wanted, text);
  if (operator === "<>") {
    const isEqual = equals(wanted, text);
    return (value) => !isEqual(value);
  }
  const fits = COMPARISONS[operator]!;
  return (value) => typeof value === typeof wanted && fits(compare(value, wanted));
}

/** If only cells with a certain text can meet the condition, returns that in lower case. */
export function textWanted(given: Scalar): string | undefined {
  const isText = typeof given === "string" && given !== "" && !/^[<>=]|^(true|false)$/i.test(given);
  return isText && !hasWildcards(given) && readFigure(given) === undefined ? given.toLowerCase() : undefined;
}

/** `text` is how the condition was written. */
function equals(wanted: number | string | boolean, text?: string): (value: Scalar) => boolean {
  if (typeof wanted === "boolean") return (value) => value === wanted;
  if (typeof wanted === "number") {
    // Numbers and days that are stored as texts are found too.
    return (value) =>
      value === wanted ||
      (typeof value === "string" && value !== "" && (value === text || plainNumber(value) === wanted));
  }
  if (hasWildcards(wanted)) {
    const pattern = wildcards(wanted);
    return (value) => typeof value === "string" && pattern.test(value);
  }
  const lower = wanted.toLowerCase();
  return (value) =>
    value === wanted || (typeof value === "string" && value.length === wanted.length && value.toLowerCase() === lower);
}
