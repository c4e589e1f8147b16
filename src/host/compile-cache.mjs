// Loaded first in each process of the program (`--import`). It keeps compiled code for the next start, which then takes
// half the time. The environment variable for this cache isn't used, because the commands of agents would inherit it.
//
// Written in plain JavaScript: for a single TypeScript file outside of the cache, each process would have to load the
// whole translator.
import { constants, enableCompileCache } from "node:module";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";

const root = join(import.meta.dirname, "../..");

/**
 * Who may not write in the program's folder has a cache of their own for each version. They lie below the program's place,
 * so that the clean-up of one installation leaves those of another alone.
 */
export const findOwnCaches = () => join(homedir(), ".cache/velmora", dirname(root).replace(":", ""));

const { status } = enableCompileCache(join(root, "dist/compile-cache"));
if (status === constants.compileCacheStatus.FAILED) enableCompileCache(join(findOwnCaches(), basename(root)));
