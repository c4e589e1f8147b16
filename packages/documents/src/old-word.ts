// The text of Word files as they were until 2003, which WPS texts are, too.
import { hasStream, isOldFile } from "./old-file.ts";
import { Problem } from "./problem.ts";

/** Where the text's stream begins, and in it the word that says whether there is a password. */
const STREAM_MARK = Buffer.from([0xec, 0xa5]);
const FLAGS = 0x0b;
/** Of one row of a table. */
const MOST_LINES = 50;

export async function oldWordText(bytes: Uint8Array): Promise<string> {
  if (isLocked(bytes)) throw new Problem("文件有打开密码。请用户在 Word 或 WPS 里去掉密码，另存为 .docx 后重试。");
  const { default: WordExtractor } = await import("word-extractor");
  const document = await new WordExtractor().extract(Buffer.from(bytes)).catch((error) => {
    throw new Problem("文件已损坏，或不是 Word 文件。请用户重新打开并另存为 .docx，再重试。", { cause: error });
  });
  // The library would write other quotation marks.
  const asWritten = { filterUnicode: false };
  const asides = [
    ["页眉", document.getHeaders({ ...asWritten, includeFooters: false })],
    ["页脚", document.getFooters(asWritten)],
    ["脚注", document.getFootnotes(asWritten)],
    ["尾注", document.getEndnotes(asWritten)],
    ["批注", document.getAnnotations(asWritten)],
    ["文本框", document.getTextboxes(asWritten)],
  ].flatMap(([label, text]) => {
    const lines = text!.split("\n").map((line) => line.trim());
    return [...new Set(lines.filter(Boolean))].map((line) => `${label}：${line}`);
  });
  return [joinCells(document.getBody(asWritten)).trimEnd(), asides.join("\n")].filter(Boolean).join("\n\n");
}

function isLocked(bytes: Uint8Array): boolean {
  if (!isOldFile(bytes) || !hasStream(bytes, "WordDocument")) return false;
  const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  for (let at = content.indexOf(STREAM_MARK); at >= 0; at = content.indexOf(STREAM_MARK, at + 1)) {
    if (at % 512 === 0) return (content[at + FLAGS]! & 1) === 1;
  }
  return false;
}

/** A row ends with a tab. One whose cells have several lines lies on several, but has as many cells as its neighbours. */
function joinCells(text: string): string {
  const lines = text.split("\n");
  const countOf = (line: string | undefined) => (line?.endsWith("\t") ? line.split("\t").length - 1 : 0);
  const joined: string[] = [];
  for (const [index, line] of lines.entries()) {
    const wanted = countOf(joined.at(-1)) || countOf(lines.slice(index + 1).find((next) => countOf(next) > 0));
    let [start, row] = [joined.length, line];
    while (
      countOf(line) > 0 &&
      countOf(row) < wanted &&
      joined.length - start < MOST_LINES &&
      joined[start - 1] &&
      countOf(joined[start - 1]) === 0
    )
      row = `${joined[--start]} / ${row}`;
    if (countOf(row) === wanted) joined.splice(start, joined.length, row);
    else joined.push(line);
  }
  return joined.map((line) => (countOf(line) ? line.slice(0, -1) : line)).join("\n");
}
