// Names of files often have blanks. Models write them into links as they are, where Markdown wants angle brackets around them.
import { INLINE_CODE } from "./bare-links.ts";
import { isAbsoluteFilePath, isRelativeLink, splitLineSuffix } from "./file-paths.ts";

/** Code, or the target of a link or picture. Brackets in a name come in pairs. */
const PIECE = new RegExp(`${INLINE_CODE}|\\]\\((?<target>(?:[^()<>\\n]|\\([^()<>\\n]*\\))+)\\)`, "g");
const TITLE = /\s(?:"[^"]*"|'[^']*')\s*$/;

export function bracketFileLinks(text: string): string {
  return text.replace(PIECE, (piece, ...rest) => {
    const target = (rest.at(-1) as { target?: string }).target?.trim() ?? "";
    return /\s/.test(target) && !TITLE.test(target) && isFile(target) ? `](<${target}>)` : piece;
  });
}

function isFile(target: string): boolean {
  const { path } = splitLineSuffix(target);
  return isAbsoluteFilePath(path) || (isRelativeLink(path) && /\.\w*[a-z]\w*$/i.test(path));
}
