// A process for the test beside it: answers through the port that it gets, and does what it is told.
import { spawn } from "node:child_process";
import { closeSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

await pause(50); // Messages wait until somebody listens.
const { connectToParent } = await import("./parent.ts");

/** Called when the core has died. */
function saveWork(): void {
  const { VELMORA_TEST_SAVED_WORK: folder } = process.env;
  if (folder) writeFileSync(join(folder, `${process.pid}`), "");
}

const parent = connectToParent((_, [port]) => {
  port!.on("message", (value) => {
    if (value === "start a program") {
      const program = spawn("sleep", ["60"], { detached: true, stdio: "ignore" });
      port!.post(program.pid);
    } else if (value === "break") {
      setImmediate(() => {
        closeSync(2); // The test's own output stays clean.
        throw new RangeError("broken");
      });
    } else {
      port!.post(value);
    }
  });
  port!.start();
}, saveWork);
parent!.post("ready");
