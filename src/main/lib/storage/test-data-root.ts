// A data root of its own for each test, so that no test touches a person's files or another test's.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { configureVelmoraDataPaths } from "./config-paths.ts";
import { dataPathsBelow } from "./data-paths.ts";

/** Installs a new temporary data root. The returned function removes it. */
export function useTestDataRoot(): { root: string; remove(): void } {
  const root = mkdtempSync(join(tmpdir(), "velmora-test-"));
  configureVelmoraDataPaths(dataPathsBelow(root));
  return { root, remove: () => rmSync(root, { recursive: true, force: true }) };
}
