// Tables may be very long. They are recognised without the parser, and rendered in groups of rows. While a table grows,
// only its last group is parsed again.

/** A table whose lines all begin with "|" and that ends with an empty line or the text. */
const TABLE =
  /(?<![^\n])\|[^\n]*\n\|[ \t]*:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)*\|?[ \t]*(?:\n\|[^\n]*)*(?=\n?$|\n[ \t]*\n)/g;

export interface Table {
  start: number;
  text: string;
}

/** Returns the next table. Callers have to check whether it is inside HTML or another block. */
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
  /** Groups of rows, each with the table's head, without which it wouldn't be parsed as a table. */
  groups: readonly string[];
}

/** Returns undefined for blocks that aren't tables. */
export function readTable(block: string): RowGroups | undefined {
  if (!block.startsWith("|") || findTable(block, 0)?.text.length !== block.length) return undefined;
  const head = block.split("\n", 2).join("\n");
  const rows = block.slice(head.length + 1).split("\n");
  const groups = Array.from({ length: Math.ceil(rows.length / GROUP) }, (_, index) =>
    [head, ...rows.slice(index * GROUP, (index + 1) * GROUP)].join("\n"),
  );
  return { head, groups: rows[0] ? groups : [] };
}
