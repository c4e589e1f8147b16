// A process that unpacks an archive which has been checked. It answers with an error text, or with null.
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { extract } from "tar";
import { connectToParent } from "../../../host/utility/parent.ts";
import { INSTALLED_MARK } from "./installation.ts";
import type { UnpackOrder } from "./update-client.ts";

const parent = connectToParent((order) => {
  try {
    unpack(order as UnpackOrder);
    parent?.post(null);
  } catch (error) {
    parent?.post(errorMessage(error));
  }
});

function unpack({ archive, folder }: UnpackOrder): void {
  mkdirSync(folder);
  // `strict` turns warnings into errors, for instance if a path leads out of the folder or a file can't be written.
  extract({ file: archive, cwd: folder, sync: true, strict: true, preserveOwner: false, filter: refuseLinks });
  if (!existsSync(join(folder, INSTALLED_MARK))) throw new Error("安装包里没有这个程序");
}

function refuseLinks(path: string, entry: object): boolean {
  const { type } = entry as { type: string };
  if (type !== "File" && type !== "Directory") throw new Error(`安装包里有不允许的条目: ${path}`);
  return true;
}
