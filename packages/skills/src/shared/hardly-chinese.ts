// Whether a text isn't Chinese, so that the words and numbers that a program adds to it are English.

/** Names in Chinese don't make an English text Chinese, and the codes in a table don't make a Chinese one English. */
const WORD = /(?<![\p{L}\p{N}-])\p{L}{2,}(?![\p{L}\p{N}-])/gu;
const CHINESE = /\p{Script=Han}/gu;

export function isHardlyChinese(text: string): boolean {
  const words = text.replace(CHINESE, " ").match(WORD)?.length ?? 0;
  return (text.match(CHINESE)?.length ?? 0) < words * 0.3;
}
