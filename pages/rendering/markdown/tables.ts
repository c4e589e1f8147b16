// Tables may be very long. Like code, they are told from the rest without the parser, and drawn in groups of rows: a
// table that grows is read again in its last group only.

/** With a stroke at the start of each line, and nothing right behind it. */
const TABLE =
  /(?<![^\n])\|[^\n]*\n\|[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*(?:\n\|[^\n]*)*(?=\n?$|\n[ \t]*\n)/g;

export interface Table {
  start: number;
  text: string;
}

/** The next one; whether it stands in HTML or the like, the text before it tells. */
export function findTable(text: string, from: number): Table | undefined {
  TABLE.lastIndex = from;
  for (let found = TABLE.exec(text); found; found = TABLE.exec(text)) {
    const [names, rule] = found[0].split("\n", 2);
    if (countCells(names!) === countCells(rule!)) return { start: found.index, text: found[0] };
  }
  return undefined;
}

const countCells = (line: string): number =>
  line
    .replace(/\\[\\|]/g, "")
    .replace(/^\||\|[ \t]*$/g, "")
    .split("|").length;

const GROUP = 50;

export interface RowGroups {
  head: string;
  /** Each with the head before it, without which it would be no table. */
  groups: readonly string[];
}

/** Undefined for any other block. */
export function readTable(block: string): RowGroups | undefined {
  if (!block.startsWith("|") || findTable(block, 0)?.text.length !== block.length) return undefined;
  const head = block.split("\n", 2).join("\n");
  const rows = block.slice(head.length + 1).split("\n");
  const groups = Array.from({ length: Math.ceil(rows.length / GROUP) }, (_, index) =>
    [head, ...rows.slice(index * GROUP, (index + 1) * GROUP)].join("\n"),
  );
  return { head, groups: rows[0] ? groups : [] };
}
