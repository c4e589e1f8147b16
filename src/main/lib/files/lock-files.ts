// Office programs mark an open document with a lock file beside it. Word, LibreOffice and WPS name it after the document:
// "~$plan.docx", ".~lock.plan.docx#", ".~plan.docx".
import { statSync } from "node:fs";
import { dirname, join, parse } from "node:path";

/** Other files have no such mark, and aren't worth the look. */
const OFFICE_FILE = /\.(?:do[ct]|xl|pp|pot|od|wp|et|dp|rtf|csv)\w*$/i;

export const isLockFile = (name: string): boolean => /^(?:~\$|\.~)/.test(name);

/** Since when an office program has the document open, as far as its lock file tells. Undefined if none has. */
export function openSince(path: string): number | undefined {
  if (!OFFICE_FILE.test(path)) return undefined;
  const { base, name } = parse(path);
  // Word puts its mark in the place of a long name's first letters.
  const letters = /\.(?:do[ct]|rtf)\w*$/i.test(base) ? Math.min(2, Math.max(0, name.length - 6)) : 0;
  const locks = [`~$${base.slice(letters)}`, `.~lock.${base}#`, `.~${base}`];
  return locks
    .map((lock) => statSync(join(dirname(path), lock), { throwIfNoEntry: false })?.mtimeMs)
    .find((time) => time !== undefined);
}
