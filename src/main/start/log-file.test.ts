import { execFileSync } from "node:child_process";
import { closeSync, existsSync, mkdtempSync, openSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";

const FULL_DISK = "/dev/full";
const LOG_FILE = JSON.stringify(new URL("log-file.ts", import.meta.url));

test("a program that runs for weeks keeps its last words, and no more than two files of them", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-log-"));
  const program = `
    import { writeOutputToFile } from ${LOG_FILE};
    writeOutputToFile(${JSON.stringify(folder)}, { alsoPrint: false, maxBytes: 1000 });
    for (let line = 1; line <= 500; line++) console.log("line", line);
  `;
  try {
    execFileSync(process.execPath, ["--input-type=module", "--eval", program]);
    const [last, before] = ["velmora.log", "velmora.old.log"].map((name) => readFileSync(join(folder, name), "utf8"));
    expect(before!.length + last!.length).toBeLessThan(2200);
    expect(before! + last!).toMatch(/ line 499\n.* line 500\n$/);
  } finally {
    rmSync(folder, { recursive: true });
  }
});

// Windows removes no folder with an open file.
test.skipIf(process.platform === "win32")(
  "a log whose folder was removed leaves the program's other files alone",
  () => {
    const folder = mkdtempSync(join(tmpdir(), "velmora-log-"));
    const [logs, diary] = [join(folder, "logs"), join(folder, "diary")];
    const program = `
    import { openSync, rmSync } from "node:fs";
    import { writeOutputToFile } from ${LOG_FILE};
    writeOutputToFile(${JSON.stringify(logs)}, { alsoPrint: false, maxBytes: 10 });
    console.log("one");
    rmSync(${JSON.stringify(logs)}, { recursive: true });
    console.log("two");
    openSync(${JSON.stringify(diary)}, "a");
    console.log("three");
  `;
    try {
      execFileSync(process.execPath, ["--input-type=module", "--eval", program]);
      expect(readFileSync(diary, "utf8")).toBe("");
    } finally {
      rmSync(folder, { recursive: true });
    }
  },
);

test.runIf(existsSync(FULL_DISK))("output that can't be printed is kept, and is no fault of the program", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-log-"));
  const full = openSync(FULL_DISK, "w");
  const program = `
    import { writeOutputToFile } from ${LOG_FILE};
    process.on("uncaughtException", () => process.exit(1));
    writeOutputToFile(${JSON.stringify(folder)}, { alsoPrint: true });
    console.log("one");
    setTimeout(() => console.log("two"), 50);
  `;
  try {
    execFileSync(process.execPath, ["--input-type=module", "--eval", program], { stdio: ["ignore", full, full] });
    expect(readFileSync(join(folder, "velmora.log"), "utf8")).toMatch(/ one\n.* two\n$/);
  } finally {
    closeSync(full);
    rmSync(folder, { recursive: true });
  }
});
