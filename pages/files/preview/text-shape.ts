// Editors know neither byte-order marks nor line ends other than a line feed. A file keeps its own all the same.

const MARK = "\uFEFF";

export function toEditorText(raw: string): string {
  return withoutMark(raw).replace(/\r\n?/g, "\n");
}

/** Unchanged lines keep their line ends. Changed ones get the line end that most lines of the file have. */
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
