// A process that records files in a session's registry without end, and prints each one that is safe.
// Usage: node test-media-writer.ts DATA_FOLDER NAME

import { remember } from "./media-registry.ts";
import { fingerprintOf } from "./media-service.ts";

const [dataDir, name] = process.argv.slice(2);
for (let number = 0; ; number++) {
  const path = `/pictures/${name}-${number}.png`;
  remember({ sessionId: "s1", dataDir }, path, "image/png", fingerprintOf(Buffer.from(path)), { error: "waits" });
  process.stdout.write(`${path}\n`);
  // Lets the line out, and the others in: who waits for the lock only looks now and then whether it is free.
  await new Promise((rested) => setTimeout(rested, 10));
}
