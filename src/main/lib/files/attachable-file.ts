import { realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";

/** The real place of a file that a person attaches. Folders are attached in another way. */
export function resolveAttachableFile(path: string): string {
  const file = realpathSync(resolve(path));
  if (!statSync(file).isFile()) throw new Error("只能附加文件");
  return file;
}
