// Reads tables that other programs have saved as text.

/** The separator is whichever of comma, tab and semicolon the first line has most of. */
export function parseCsv(text: string): string[][] {
  const source = text.replace(/^\uFEFF/, "");
  const firstLine = source.slice(0, source.search(/\r?\n|$/));
  const separator = [",", "\t", ";"].reduce((best, candidate) =>
    firstLine.split(candidate).length > firstLine.split(best).length ? candidate : best,
  );
  const rows: string[][] = [];
  let row: string[] = [];
  let field = "";
  let isQuoted = false;
  const endRow = () => {
    row.push(field);
    if (row.some(Boolean)) rows.push(row);
    row = [];
    field = "";
  };
  for (let at = 0; at < source.length; at++) {
    const char = source[at]!;
    if (isQuoted) {
      if (char !== '"') field += char;
      else if (source[at + 1] === '"') field += source[++at];
      else isQuoted = false;
    } else if (char === '"' && field === "") isQuoted = true;
    else if (char === separator) {
      row.push(field);
      field = "";
    } else if (char === "\n") endRow();
    else if (char !== "\r") field += char;
  }
  endRow();
  return rows;
}
