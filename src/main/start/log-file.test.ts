import { execFileSync } from "node:child_process";
import { closeSync, existsSync, mkdtempSync, openSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";

const FULL_DISK = "/dev/full";

test.runIf(existsSync(FULL_DISK))("output that can't be printed is kept, and is no fault of the program", () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-log-"));
  const full = openSync(FULL_DISK, "w");
  const program = `
    import { writeOutputToFile } from ${JSON.stringify(join(import.meta.dirname, "log-file.ts"))};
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
