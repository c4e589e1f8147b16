const HAN = /\p{Script=Han}/u;

/** Puts a blank between two texts, except between two Chinese ones. */
export function joinWords(before: string, after: string): string {
  const areChinese = HAN.test(before.slice(-1)) && HAN.test(after.charAt(0));
  return areChinese ? before + after : `${before} ${after}`;
}

/** Whether two dictated texts need a blank between them. Chinese ones don't. */
export function needsBlank(before: string, after: string): boolean {
  return /[\p{Script=Latin}\d][.,;:!?…%)"”'’]*$/u.test(before) && /^[("“'‘]*[\p{Script=Latin}\d]/u.test(after);
}
