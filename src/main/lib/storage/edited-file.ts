// Writes texts that people and agents edit, such as instructions and skills. The old text must survive a full disk or a
// crash.
import { randomUUID } from "node:crypto";
import { chmodSync, realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";

/** Writes to another file with the same mode, and renames it. Creates the file if it doesn't exist. */
export function replaceTextFile(path: string, content: string): void {
  const status = statSync(path, { throwIfNoEntry: false });
  const real = status ? realpathSync(path) : path;
  // Doesn't contain the file's own name, which may already have the greatest possible length.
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
