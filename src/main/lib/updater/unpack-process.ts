// Unpacks a checked archive, in a process of its own. It answers with the reason of a failure, or with null.
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { extract } from "tar";
import { connectToParent } from "../../../host/utility/parent.ts";
import { INSTALLED_MARK } from "./installation.ts";
import type { UnpackOrder } from "./update-client.ts";

const parent = connectToParent((order) => {
  try {
    unpack(order as UnpackOrder);
    parent?.post(null);
  } catch (error) {
    parent?.post(String(error));
  }
});

function unpack({ archive, folder }: UnpackOrder): void {
  mkdirSync(folder);
  // Strict: a path that leads out of the folder, and a file that can't be written, are errors and no warnings.
  extract({ file: archive, cwd: folder, sync: true, strict: true, preserveOwner: false, filter: refuseLinks });
  if (!existsSync(join(folder, INSTALLED_MARK))) throw new Error("安装包里没有这个程序");
}

function refuseLinks(path: string, entry: object): boolean {
  const { type } = entry as { type: string };
  if (type !== "File" && type !== "Directory") throw new Error(`安装包里有不允许的条目: ${path}`);
  return true;
}
