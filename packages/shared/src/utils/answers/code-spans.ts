// Finds the code in a text. What stands there is quoted, and means nothing else.

/** Blocks between fences, also an unfinished one, and code within a line. */
const CODE = /^[ \t]*(```+|~~~+)[^\n]*(?:\n[\s\S]*?(?:^[ \t]*\1[ \t]*$|$(?![\s\S]))|$(?![\s\S]))|`[^`\n]+`/gm;

/** The text with other signs in place of its code, so that all places stay the same. */
export function maskCode(text: string): string {
  return text.includes("`") || text.includes("~~~") ? text.replace(CODE, (code) => "\0".repeat(code.length)) : text;
}
