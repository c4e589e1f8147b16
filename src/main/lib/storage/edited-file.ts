// Texts that people and agents edit, such as instructions and skills. A full disk or a crash must not cost the old text.
import { randomUUID } from "node:crypto";
import { chmodSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";

/** Writes beside the real file, with its mode, and renames. A missing file is created. */
export function replaceTextFile(path: string, content: string): void {
  const status = statSync(path, { throwIfNoEntry: false });
  const real = status ? realpathSync(path) : path;
  // Without the file's own name, which may be as long as names can be.
  const temporary = join(dirname(real), `.${randomUUID()}.tmp`);
  try {
    writeFileSync(temporary, content, { encoding: "utf8", ...(status && { mode: 0o600 }) });
    if (status) chmodSync(temporary, status.mode & 0o7777);
    renameWhenFree(temporary, real);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
