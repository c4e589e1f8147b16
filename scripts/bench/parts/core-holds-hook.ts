// Is loaded into the running core by `core-holds.ts`, and notes there each time that the main thread was held.
import { appendFileSync } from "node:fs";

const WORTH_NOTING_MS = 10;

const { VELMORA_BENCH_HOLDS: file } = process.env;
if (file && process.argv[1]?.endsWith("main/index.ts")) {
  // Processes that the core starts must not load this file too.
  delete process.env.NODE_OPTIONS;
  delete process.env.VELMORA_BENCH_HOLDS;
  // Begins with the second round of the event loop. Until then the browser isn't there yet, and nobody can wait.
  let last = Number.POSITIVE_INFINITY;
  let used = process.threadCpuUsage();
  setInterval(() => {
    const now = performance.now();
    const held = now - last;
    if (held >= WORTH_NOTING_MS) {
      const { user, system } = process.threadCpuUsage(used);
      appendFileSync(file, `${JSON.stringify({ until: Date.now(), held, worked: (user + system) / 1000 })}\n`);
    }
    used = process.threadCpuUsage();
    last = performance.now();
  }, 1).unref();
}
