// The arguments of a command as one line, the way every guide prints them.

/**
 * As a shell does: at blanks, unless quotes hold a piece together. Backslashes stay, for the paths of Windows. A comma
 * before a blank belongs to it, since people also write lists.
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
  return pieces.map((piece) => (isPlain(piece) ? piece : piece.includes('"') ? `'${piece}'` : `"${piece}"`)).join(" ");
}
