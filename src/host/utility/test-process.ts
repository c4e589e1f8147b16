// A process for the test beside it: answers through the port that it gets, and does what it is told.
import { spawn } from "node:child_process";
import { closeSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";

await pause(50); // Messages wait until somebody listens.
const { connectToParent } = await import("./parent.ts");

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
});
parent!.post("ready");
