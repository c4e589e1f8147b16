// Numbers that a person or an agent names: "3", "2-5", "7-", and lists of these.
import { Problem } from "./commands.ts";

export interface NumberRange {
  from: number;
  to: number;
}

export function readRange(text: string): NumberRange {
  const [, first, dash, last] = /^\s*(\d+)\s*(-?)\s*(\d*)\s*$/.exec(text) ?? [];
  const from = Number(first);
  const to = last ? Number(last) : dash ? Number.POSITIVE_INFINITY : from;
  if (!first || from < 1 || to < from) throw new Problem(`看不懂范围“${text}”。写成 3、2-5 或 7- 这样。`);
  return { from, to };
}

/** The numbers that a list such as "1-3,8" names, in its order, up to `last`. */
export function readNumbers(text: string, last: number, what: string): number[] {
  return text.split(/[,，]/).flatMap((piece) => {
    const { from, to } = readRange(piece);
    const end = Number.isFinite(to) ? to : last;
    if (end > last || from > last) throw new Problem(`没有第 ${Math.max(from, end)} ${what}，共 ${last} ${what}。`);
    return Array.from({ length: end - from + 1 }, (_, index) => from + index);
  });
}
