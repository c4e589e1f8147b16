// Loaded first in each process of the program (`--import`). It keeps compiled code for the next start, which then takes
// half the time. The environment variable for this cache isn't used, because the commands of agents would inherit it.
//
// Written in plain JavaScript: for a single TypeScript file outside of the cache, each process would have to load the
// whole translator.
import { constants, enableCompileCache } from "node:module";
import { homedir } from "node:os";
import { basename, join } from "node:path";

/** Who may not write in the program's folder has a cache of their own for each version. */
export const findOwnCaches = () => join(homedir(), ".cache/velmora");

const root = join(import.meta.dirname, "../..");
const { status } = enableCompileCache(join(root, "dist/compile-cache"));
if (status === constants.compileCacheStatus.FAILED) enableCompileCache(join(findOwnCaches(), basename(root)));
