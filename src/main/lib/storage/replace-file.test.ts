import {
  chmodSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { replaceFile } from "./replace-file.ts";

vi.mock("node:fs/promises", { spy: true });

test("a save keeps mode and link, and one that fails half way leaves the old text", async () => {
  const folder = mkdtempSync(join(tmpdir(), "replace-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [file, link] = [join(folder, "run.sh"), join(folder, "link")];
  writeFileSync(file, "first");
  chmodSync(file, 0o775);
  symlinkSync(file, link);
  await replaceFile(link, "second");
  expect([lstatSync(link).isSymbolicLink(), statSync(file).mode & 0o777]).toEqual([true, 0o775]);

  vi.mocked(writeFile).mockImplementationOnce(async (path) => {
    writeFileSync(path as string, "t");
    throw new Error("ENOSPC");
  });
  await expect(replaceFile(link, "third")).rejects.toThrow("ENOSPC");
  expect(readFileSync(file, "utf8")).toBe("second");
  expect(readdirSync(folder).sort()).toEqual(["link", "run.sh"]);
});
