// What a text is known by although parts of it change by themselves: prices, times, counts and states.

const NUMBERS = "[\\s\\p{P}\\p{S}]|\\d(?:\\s?(?:[年月日号时分秒点元块]|[ap]m))?|CNY|RMB|USD|EUR";
const DAYS = "(?:mon|tue(?:s)?|wed(?:nes)?|thu(?:rs)?|fri|sat(?:ur)?|sun)(?:day)?|(?:周|星期)[一二三四五六日天]";
const DATE_WORDS = "[上下]午|[今昨明]天|(?:天|小时|分钟|个月)前";
const MONTHS =
  "jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|(?:sept?|oct|nov|dec)(?:o?(?:em)?ber)?";
const PRICE_OR_DATE = new RegExp(`^(?:${NUMBERS}|${DAYS}|${DATE_WORDS}|${MONTHS})*$`, "iu");

/** Counts with their unit, such as people in a queue or the size of a file. Not the numbers of rooms. */
const AMOUNT = /^[共已约近超还仅剩月售余销量]{0,3}\d[\d.,]*(?!\p{L}*[号室栋楼层班座床])\p{L}{0,8}\+?$/u;

/** An order's number, which has no other signs in it, does last. */
function isPassing(word: string): boolean {
  return (PRICE_OR_DATE.test(word) || AMOUNT.test(word)) && !/^\d+$/.test(word);
}

/** What counts the time, or something at the end of a name. */
export const COUNT =
  /\d+(?=\s*(?:秒|分钟|小时|(?:s|secs?|seconds?|m|mins?|minutes?|hours?)\b))|(?<=[(（])\d+(?=[)）]$)/gi;
const CLOCK = /\d+(?::\d\d)+|\d+(?=\s*(?:秒|s\b))/g;
const CLOCK_ERROR = 3;

const readClock = (clock: string) => clock.split(":").reduce((sum, part) => sum * 60 + Number(part), 0);

/** Of an order or a file, as most pages in Chinese write it. */
export const STATE = /^(?:[已待未]|正在)\p{L}{1,4}$|^\p{L}{1,3}中$/u;

/** Without prices, times and counts, and without the state of something that is named. */
export function lastingPart(text: string): string {
  const words = text
    .replace(COUNT, "")
    .split(" ")
    .filter((word) => word && !isPassing(word));
  const names = words.filter((word) => !STATE.test(word));
  return (names.length > 0 ? names : words).join(" ");
}

/** Without what doesn't last at the beginning and the end. */
export function cutEnds(text: string): string {
  const words = text.split(" ");
  const lasting = lastingPart(text).split(" ");
  const [first, last] = [words.indexOf(lasting[0]!), words.lastIndexOf(lasting.at(-1)!)];
  return first < 0 || last < 0 ? text : words.slice(first, last + 1).join(" ");
}

/** Whether a text still says what it is known by. */
export function isSameText(known: string, now: string): boolean {
  return now === known || (known !== "" && lastingPart(now) === known);
}

/** By how many seconds the clocks in a text have moved. Undefined if anything else has changed. */
export function readMoves(known: string, now: string): number[] | undefined {
  if (now.replace(CLOCK, "") !== known.replace(CLOCK, "")) return undefined;
  const [times, knownTimes] = [now, known].map((text) => (text.match(CLOCK) ?? []).map(readClock));
  return times!.map((time, index) => time - knownTimes![index]!);
}

/** Whether a clock has moved as it should have in so many seconds. */
export const isInTime = (move: number, seconds: number) => Math.abs(Math.abs(move) - seconds) <= CLOCK_ERROR;

/** What a text is known by when prices, times and counts in it have changed: all of it if others would be the same. */
export function findLastingParts(texts: readonly string[]): (text: string) => string {
  const uses = countEach([...new Set(texts)].map(lastingPart));
  return (text) => {
    const part = lastingPart(text);
    return part && uses.get(part) === 1 ? part : text;
  };
}

export function countEach(texts: readonly string[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const text of texts) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}
