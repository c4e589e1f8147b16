// Loaded first in each process of the program (`--import`). Code that was compiled at an earlier start is taken from a cache,
// which halves the time until the core runs; a bundle of the core would gain hardly more. The environment variable for it
// would also reach the commands that agents run.
//
// It is no TypeScript: for a single such file outside the cache, each process would load the whole translator.
import { enableCompileCache } from "node:module";
import { join } from "node:path";

enableCompileCache(join(import.meta.dirname, "../../dist/compile-cache"));
