// Finds the JSON record in the text of an error.

/** The record that begins at the first brace, or that record's `error`. */
export function parseErrorRecord(text: string): Record<string, unknown> | undefined {
  const start = text.indexOf("{");
  if (start < 0) return undefined;
  try {
    const parsed = JSON.parse(text.slice(start, findRecordEnd(text, start)));
    return parsed.error ?? parsed;
  } catch {
    return undefined;
  }
}

/** A JSON record can only end where its braces are balanced. Error texts may be long, so they are searched once. */
function findRecordEnd(text: string, start: number): number {
  let depth = 0;
  let quoted = false;
  for (let position = start; position < text.length; position++) {
    const character = text[position];
    if (quoted && character === "\\") position++;
    else if (character === '"') quoted = !quoted;
    else if (quoted) continue;
    else if (character === "{") depth++;
    else if (character === "}" && --depth === 0) return position + 1;
  }
  return start;
}
