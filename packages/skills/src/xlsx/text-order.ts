// The order of texts as people count: 2月 comes before 10月, and 二月 before 十月.
const collator = new Intl.Collator("zh", { numeric: true });
const COUNTED = /[一二三四五六七八九十]{1,3}(?=月|季度|周|期)/g;
const DIGITS = "〇一二三四五六七八九";
/** Such as 45 in 0.45, which comes before 0.5. A version such as 1.2.10 has several points. */
const FRACTION = /(?<=(?<![\d.])\d+\.)\d{2,}(?![\d.])/g;
const LONGEST = 20;

export function compareTexts(one: string, other: string): number {
  return collator.compare(evenly(one), evenly(other));
}

function evenly(text: string): string {
  const counted = text.replace(COUNTED, readCount);
  return counted.includes(".") ? counted.replace(FRACTION, (digits) => [...digits].join("~")) : counted;
}

function readCount(text: string): string {
  const [tens = "", ones] = text.split("十");
  if (ones === undefined) return String(DIGITS.indexOf(tens));
  return String((tens ? DIGITS.indexOf(tens) : 1) * 10 + (ones ? DIGITS.indexOf(ones) : 0));
}

/**
 * A folder lists 10月 before 2月. Where files have its order, only their numbers are put right: any other order was chosen,
 * and 上海 may be before 北京 on purpose, too.
 */
export function inOrder(files: readonly string[]): readonly string[] {
  const byCode = (one: string, other: string) => Number(one > other) - Number(one < other);
  const listed = [byCode, (one: string, other: string) => one.localeCompare(other, "zh")].find((compare) =>
    files.every((file, index) => index === 0 || compare(files[index - 1]!, file) < 0),
  );
  const padded = (file: string) =>
    file.replace(COUNTED, readCount).replace(/\d+/g, (number) => number.padStart(LONGEST, "0"));
  return listed ? files.toSorted((one, other) => listed(padded(one), padded(other))) : files;
}
