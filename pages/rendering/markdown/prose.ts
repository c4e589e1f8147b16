// Changes a message's text before it is parsed as Markdown, but never its code. Only this module decides what is code.

/** `change` gets the text with placeholders instead of code. */
export function changeProse(text: string, change: (prose: string) => string): string {
  const code: string[] = [];
  const hide = (piece: string) => `\0${code.push(piece) - 1}\0`;
  const prose = hideFences(text.replaceAll("\0", "\uFFFD"), hide)
    // Inline code ends with its paragraph at the latest.
    .split(/(\n\s*\n|\0\d+\0)/)
    .map((piece, index) => (index % 2 === 0 ? hideSpans(piece, hide) : piece));
  return change(prose.join("")).replace(/\0(\d+)\0/g, (_all, index: string) => code[Number(index)]!);
}

type Hide = (code: string) => string;

/** Finds fenced code, even if its closing fence hasn't arrived yet. */
function hideFences(text: string, hide: Hide): string {
  const pieces: string[] = [];
  let code: string[] = [];
  let fence = "";
  for (const line of text.split("\n")) {
    const [, marks = "", rest = ""] = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)*(`{3,}|~{3,})(.*)$/.exec(line) ?? [];
    const isEnd = fence !== "" && marks.startsWith(fence) && !rest.trim();
    if (!fence && marks && !(marks.startsWith("`") && rest.includes("`"))) fence = marks;
    if (!fence) {
      pieces.push(line);
      continue;
    }
    code.push(line);
    if (!isEnd) continue;
    pieces.push(hide(code.join("\n")));
    [fence, code] = ["", []];
  }
  return [...pieces, ...(code.length > 0 ? [hide(code.join("\n"))] : [])].join("\n");
}

/** Inline code starts with some backticks and ends at the next sequence of the same length. */
function hideSpans(text: string, hide: Hide): string {
  const marks = Array.from(text.matchAll(/`+/g), ({ 0: { length }, index }) => ({
    length,
    index,
    end: index + length,
  }));
  const closings = new Map<number, number>();
  const partners = marks.map(() => -1);
  for (let at = marks.length - 1; at >= 0; at--) {
    const { length } = marks[at]!;
    partners[at] = closings.get(length) ?? -1;
    closings.set(length, at);
  }
  let [result, done] = ["", 0];
  for (let at = 0; at < marks.length; at++) {
    const partner = partners[at]!;
    if (partner < 0) continue;
    result += text.slice(done, marks[at]!.index) + hide(text.slice(marks[at]!.index, marks[partner]!.end));
    done = marks[partner]!.end;
    at = partner;
  }
  return result + text.slice(done);
}
