// Converts a command's arguments to one line of text and back, in the format that most instructions use.

/**
 * Splits at spaces like a shell, except within quotes. Backslashes are kept for Windows paths. A comma before a space
 * is removed, because some people type lists.
 */
export function splitArguments(line: string): string[] {
  const pieces = line.match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? [];
  return pieces
    .map((piece) => piece.replace(/,$/, ""))
    .filter(Boolean)
    .map((piece) => piece.replace(/"([^"]*)"|'([^']*)'/g, (_all, one, other) => one ?? other));
}

export function joinArguments(pieces: readonly string[]): string {
  const isPlain = (piece: string) => /^[^\s"']+$/.test(piece) && !piece.endsWith(",");
  return pieces.map((piece) => (isPlain(piece) ? piece : quote(piece))).join(" ");
}

/** Text with both kinds of quotes is written as several quoted parts without a space between them. */
function quote(text: string): string {
  if (!text.includes('"')) return `"${text}"`;
  if (!text.includes("'")) return `'${text}'`;
  return text.replace(/"+|[^"]+/g, (part) => (part.startsWith('"') ? `'${part}'` : `"${part}"`));
}
