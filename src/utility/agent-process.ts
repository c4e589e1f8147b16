// The entry of an agent process. The core starts one for every message, and the person waits for it: what was compiled for
// an earlier one is used again, which saves a third of the start. So everything else is imported only after this.
import { enableCompileCache, flushCompileCache } from "node:module";

const FLUSH_AFTER_MS = 3000;

enableCompileCache();
// The core ends the process as soon as it is no longer needed, so the cache can't wait for an ordinary end.
setTimeout(flushCompileCache, FLUSH_AFTER_MS).unref();
await import("./agent-process-start.ts");
