// Links the repository's packages into "node_modules", since an archive can't contain links. They can't be copied
// there, because Node.js doesn't run TypeScript in that folder.
import { mkdirSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { realPath } from "../../src/main/lib/storage/real-path.ts";

/** Also corrects the links after the folder was moved, because Windows stores absolute paths in them. */
export function linkPackages(root: string): void {
  const scope = join(root, "node_modules", "@velmora");
  mkdirSync(scope, { recursive: true });
  for (const name of readdirSync(join(root, "packages"))) {
    const [link, target] = [join(scope, name), join(root, "packages", name)];
    if (realPath(link) === realPath(target)) continue;
    rmSync(link, { force: true });
    symlinkSync(target, link, "junction");
  }
}
