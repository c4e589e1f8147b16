// Names of files often have blanks. Models write them into links as they are, where Markdown wants angle brackets
// around them.
import { isAbsoluteFilePath, isRelativeLink, splitLineSuffix } from "./file-paths.ts";

/** Brackets in a name come in pairs. */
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
