import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createFolders } from "./folders.ts";

const home = mkdtempSync(join(tmpdir(), "folders-"));
afterAll(() => rmSync(home, { recursive: true }));

test.each([
  ["a moved folder on Linux", "linux", `${join(home, "下载")}\n`, "下载"],
  ["a moved folder on Windows", "win32", `${join(home, "D")}\r\n`, "D"],
  ["a folder that was never set", "linux", `${home}/\n`, "Downloads"],
  ["a system that can't be asked", "linux", null, "Downloads"],
] as const)("finds %s", async (_case, platform, output, expected) => {
  const run = async () => (output === null ? Promise.reject(new Error("ENOENT")) : { code: 0, output });
  const found = await createFolders({ run, home, platform }).downloads();
  expect(found).toBe(join(home, expected));
  expect(existsSync(found)).toBe(true);
});
