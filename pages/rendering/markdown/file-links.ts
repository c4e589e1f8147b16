// Names of files often contain blanks. In links, Markdown requires angle brackets around them, which models often omit.
// They are added here.
import { isAbsoluteFilePath, isRelativeLink, splitLineSuffix } from "./file-paths.ts";

/** A name may contain pairs of parentheses. */
const TARGET = /\]\(((?:[^()<>\n]|\([^()<>\n]*\))+)\)/g;
const TITLE = /\s(?:"[^"]*"|'[^']*')\s*$/;

export function bracketFileLinks(text: string): string {
  return text.replace(TARGET, (piece, written: string) => {
    const target = written.trim();
    return /\s/.test(target) && !TITLE.test(target) && isFile(target) ? `](<${target}>)` : piece;
  });
}

function isFile(target: string): boolean {
  const { path } = splitLineSuffix(target);
  return isAbsoluteFilePath(path) || (isRelativeLink(path) && /\.\w*[a-z]\w*$/i.test(path));
}
