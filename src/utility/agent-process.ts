// The entry of an agent process. The core starts one for each message, while the person waits. Compiled code is kept
// from earlier processes, which saves a third of the time. So all else must be imported after this.
import { enableCompileCache, flushCompileCache } from "node:module";

const FLUSH_AFTER_MS = 3000;

enableCompileCache();
// Written soon, since the core may end the process at any time without a chance to write it then.
setTimeout(flushCompileCache, FLUSH_AFTER_MS).unref();
await import("./agent-process-start.ts");
