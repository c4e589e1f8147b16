// The order of texts as people count: 2月 comes before 10月, and 二月 before 十月.
const collator = new Intl.Collator("zh", { numeric: true });
const COUNTED = /[一二三四五六七八九十]{1,3}(?=月|季度|周|期)/g;
const DIGITS = "〇一二三四五六七八九";

export function compareTexts(one: string, other: string): number {
  return collator.compare(one.replace(COUNTED, readCount), other.replace(COUNTED, readCount));
}

function readCount(text: string): string {
  const [tens = "", ones] = text.split("十");
  if (ones === undefined) return String(DIGITS.indexOf(tens));
  return String((tens ? DIGITS.indexOf(tens) : 1) * 10 + (ones ? DIGITS.indexOf(ones) : 0));
}

/** A folder lists 10月 before 2月. Files in that order are put in the right one, since any other order was chosen. */
export function inOrder(files: readonly string[]): readonly string[] {
  const isListed = (compare: (one: string, other: string) => number) =>
    files.every((file, index) => index === 0 || compare(files[index - 1]!, file) < 0);
  const byCode = (one: string, other: string) => (one < other ? -1 : 1);
  return isListed(byCode) || isListed((one, other) => one.localeCompare(other, "zh"))
    ? files.toSorted(compareTexts)
    : files;
}
