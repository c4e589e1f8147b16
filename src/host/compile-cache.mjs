// Loaded first in each process of the program (`--import`). It keeps compiled code for the next start, which then takes
// half the time. The environment variable for this cache isn't used, because the commands of agents would inherit it.
//
// Written in plain JavaScript: for a single TypeScript file outside of the cache, each process would have to load the
// whole translator.
import { enableCompileCache } from "node:module";
import { join } from "node:path";

enableCompileCache(join(import.meta.dirname, "../../dist/compile-cache"));
