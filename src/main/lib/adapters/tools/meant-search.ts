// What a search that finds nothing was probably meant to find. Models write `合同\|协议` as for older programs, put the
// brackets of a name into a pattern, or take one kind of punctuation for the other.

/** Signs that are taken for each other. */
const ALIKE = ["(（", ")）", ",，", ":：", ";；", "!！", "?？", "%％", '"“”', "'‘’", "-—–－", " 　"];
const OPERATOR = /[\\^$*+{}[\]|()?]/;
/** What belongs together in a pattern, and else each sign. */
const PARTS = /\\.|\[(?:\\.|[^\]\\])*\]|\{\d+,?\d*\}|\(\?[^()]*?[:=!>)]|./gsu;

/** Undefined if there is nothing else to search for. `isText` says that the pattern was taken as a text. */
export function meantPattern(pattern: string, isText = false): string | undefined {
  const parts = pattern.split(/\\?\|/);
  // In "a || b" and "| 合计 |", a bar is a sign of the text.
  const isChoice = parts.every((part) => part && part === part.trim());
  const texts = isChoice ? parts : [pattern];
  const asText = texts.every(isPlain) ? texts.map(widenText).join("|") : "";
  const newer = isChoice && pattern.includes("\\|") ? pattern.replace(/\\([|()+?{}])/g, "$1") : pattern;
  const asPattern = isText ? "" : newer.replace(PARTS, widen);
  const isNew = (one: string) => (one !== pattern || (isText && texts.length > 1)) && !fitsAll(one);
  return [...new Set([asText, asPattern])].filter(isNew).join("|") || undefined;
}

/** No text says "\d", and a bracket that isn't closed belongs to a pattern. */
const isPlain = (text: string): boolean =>
  !/\\\w|\(\?/.test(text) &&
  ["()", "[]"].every(([open, close]) => text.split(open!).length === text.split(close!).length);

function widenText(text: string): string {
  const plain = text.replace(/\\(.)/g, "$1");
  if (NUMBER.test(plain)) return plain.replace(/\D/g, "").replace(/\d/g, takeDigit);
  return Array.from(plain, takeAsSign).join(NAME.test(plain) ? "[ \u3000]*" : "");
}

/** A telephone number or an amount, which may be parted or wide: 138-1234-5678, 42,000, ４２０００. */
const NUMBER = /^\d(?:[ ,-]?\d){4,}$/;
/** Short names are often spaced out: 王　敏. */
const NAME = /^\p{Script=Han}{2,3}$/u;

/** Commas part only thousands, so that 10000 isn't found in the row "1,0,0,0,0". */
function takeDigit(digit: string, at: number, { length }: string): string {
  const rest = length - at - 1;
  const parting = rest % 3 === 0 ? "[ ,，\\-－]?" : "[ \\-－]?";
  return `[${digit}${String.fromCharCode(digit.charCodeAt(0) + 0xfee0)}]${rest > 0 ? parting : ""}`;
}

const alike = (sign: string): string | undefined => {
  const signs = ALIKE.find((group) => group.includes(sign));
  return signs && `[${signs.replace("-", "\\-")}]`;
};

/** A dot may still stand for any sign. */
const takeAsSign = (sign: string): string => alike(sign) ?? (OPERATOR.test(sign) ? `\\${sign}` : sign);

function widen(part: string): string {
  if (part.length === 1) return OPERATOR.test(part) ? part : (alike(part) ?? part);
  return (/^\\.$/.test(part) && alike(part[1]!)) || part;
}

/** Whether nearly each line would fit, as with "\w+|a". Also true for a pattern that can't be read. */
function fitsAll(pattern: string): boolean {
  try {
    return new RegExp(pattern, "u").test(" a1");
  } catch {
    return true;
  }
}

const CHINESE = /\P{ASCII}/u;

/**
 * Finds Chinese words where each sign is written as its code, such as "\u53f0". Undefined if that would find other words
 * as well.
 */
export function codedPattern(pattern: string): string | undefined {
  const choices = pattern.split(/\\?\|/);
  const inChinese = choices.filter((choice) => CHINESE.test(choice));
  // Of choices within a group, none can be left out.
  if (pattern.includes("(") && inChinese.length < choices.length) return undefined;
  const parts = inChinese.join("|").match(PARTS) ?? [];
  // A range, or all signs but some.
  if (parts.some((part) => /^\[(?:\^|.*-)/s.test(part) && CHINESE.test(part))) return undefined;
  return parts.map((part) => (part === "." ? ANY_SIGN : CHINESE.test(part) ? codeOf(part) : part)).join("");
}

const ANY_SIGN = String.raw`(?:\\u[0-9a-f]{4}|.)`;

function codeOf(sign: string): string {
  // Between brackets, each letter of a code would count by itself.
  if (sign.startsWith("[")) {
    const others = sign.replace(/\P{ASCII}/gu, "");
    return `(?:${[...(others === "[]" ? [] : [others]), ...sign.match(/\P{ASCII}/gu)!.map(codeOf)].join("|")})`;
  }
  const units = sign.split("").map((unit) => `\\\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
  return `(?:${units.join("")})`;
}

const splitGlobs = (glob: string): string[] =>
  /[{}]/.test(glob) ? [glob] : glob.split(/\s*[,，;；、|]\s*|\s+(?=\*)/).filter(Boolean);

const joinGlobs = (globs: readonly string[]): string => (globs.length > 1 ? `{${globs.join(",")}}` : (globs[0] ?? ""));

/** Several file patterns as one, such as "*.jpg,*.png". */
export const asOneGlob = (glob: string): string => joinGlobs(splitGlobs(glob));

/** Finds files whose names contain the words of the given one. Undefined if that is the same. */
export function meantGlob(glob: string): string | undefined {
  const meant = joinGlobs(splitGlobs(glob).map((one) => one.replace(/[^/]+$/, contain)));
  return meant === glob ? undefined : meant;
}

function contain(name: string): string {
  const plain = name.toLowerCase();
  if (name === "**" || /[{}]/.test(name)) return plain;
  if (/[*?]/.test(name)) return plain.replace(/[^\p{L}\p{M}\p{N}._?[\]!-]+/gu, "*");
  return `*${plain}*`.replace(/[^\p{L}\p{M}\p{N}._]+/gu, "*");
}
