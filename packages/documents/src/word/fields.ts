// What people see of a field that has no result in the file.

export interface FieldState {
  /** The chosen entry of a list, or 1 for a tick. */
  chosen: number;
  usual: number;
  /** The entries of a list. */
  choices: readonly string[];
}

/** The choice in a field that the person hasn't changed. */
export const UNCHANGED = 25;

/** `order` is the instruction for Word. Only fields of forms have a state. */
export function fieldText(order: string, readState: () => FieldState): string {
  if (!/FORM(CHECKBOX|DROPDOWN)/.test(order)) return stackText(order);
  const { chosen, usual, choices } = readState();
  const choice = chosen === UNCHANGED ? usual : chosen;
  if (/DROPDOWN/.test(order)) return choices[choice] ?? "";
  return choice === 1 ? "☑" : "☐";
}

/** Prints signs over each other: pinyin above a character, or a tick in a box. The last one is what people read. */
const STACK = /^\s*EQ\b.*?\\o\b.*?\((?:.*[,;，])?([^,;，]*)\)\s*$/is;

export const stackText = (order: string) => STACK.exec(order)?.[1] ?? "";
