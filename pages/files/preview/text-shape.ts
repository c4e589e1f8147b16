// Converts between the text in editors, which has no byte-order mark and only "\n" as line ending, and the text of the
// file, which keeps both.

const MARK = "\uFEFF";

export function toEditorText(raw: string): string {
  return withoutMark(raw).replace(/\r\n?/g, "\n");
}

/** Unchanged lines keep their line endings. Changed ones get the most frequent line ending of the file. */
export function toFileText(text: string, raw: string): string {
  const mark = raw.startsWith(MARK) ? MARK : "";
  if (!raw.includes("\r")) return mark + text;
  const ends: string[] = raw.match(/\r\n?|\n/g) ?? [];
  const usual = ends.filter((end) => end === "\r\n").length * 2 >= ends.length ? "\r\n" : "\n";
  const [before, after] = [toEditorText(raw).split("\n"), text.split("\n")];
  let head = 0;
  while (head < after.length && before[head] === after[head]) head++;
  let tail = 0;
  while (tail < after.length - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++;
  const endOf = (line: number) => {
    if (line === after.length - 1) return "";
    if (line < head || before.length === after.length) return ends[line] ?? usual;
    return (line >= after.length - tail && ends[line + before.length - after.length]) || usual;
  };
  return mark + after.map((content, line) => content + endOf(line)).join("");
}

function withoutMark(raw: string): string {
  return raw.startsWith(MARK) ? raw.slice(1) : raw;
}
