// What people see of a field that has no result in the file.

/** `EQ \o` prints signs over each other: pinyin above a character, or a tick in a box. The last one is what people read. */
const STACK = /^\s*EQ\b.*?\\o\b.*?\((?:.*[,;，])?([^,;，]*)\)\s*$/is;

export function shownEquation(order: string): string {
  return STACK.exec(order)?.[1] ?? "";
}
