import { realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";

/** Returns the real path of a file that a person attaches. Fails for folders, which are attached in another way. */
export function resolveAttachableFile(path: string): string {
  const file = realpathSync(resolve(path));
  if (!statSync(file).isFile()) throw new Error("只能附加文件");
  return file;
}
