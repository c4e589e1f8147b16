// An archive holds no links, and copies won't do: Node.js strips no types below "node_modules".
import { mkdirSync, readdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { realPath } from "../../src/main/lib/storage/real-path.ts";

/** Also after the folder was moved: the junctions of Windows hold whole paths. */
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
